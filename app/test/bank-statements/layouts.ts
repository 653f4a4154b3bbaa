/** Statements in the layouts of many banks, card issuers and programs, with invented rows. */

export interface Layout {
  name: string
  text: string
  /** The expected rows: date, and the change of the balance in cents. */
  due: [day: string, cents: number][]
  /** The expected descriptions, where several columns describe a movement. */
  says?: string[]
  /** What the person has to choose, because the file does not show it. */
  person?: { dateOrder?: 'dmy' | 'mdy'; flipSign?: true }
}

export const LAYOUTS: Layout[] = [
  {
    name: 'US: a deposit account with a running balance and a cheque number',
    text: `Details,Posting Date,Description,Amount,Type,Balance,Check or Slip #
DEBIT,10/13/2026,"GROCER 0412",-54.20,DEBIT_CARD,1945.80,,
CHECK,10/12/2026,"CHECK 1044",-200.00,CHECK_PAID,2000.00,1044,
CREDIT,10/09/2026,"ACH IN",1000.00,ACH_CREDIT,2200.00,,`,
    due: [
      ['2026-10-13', -5420],
      ['2026-10-12', -20000],
      ['2026-10-09', 100000],
    ],
  },
  {
    name: 'US: a payment that has no balance yet, because it is pending',
    text: `Details,Posting Date,Description,Amount,Type,Balance,Check or Slip #
DEBIT,10/14/2026,"BISTRO",-80.00,DEBIT_CARD, ,,
DEBIT,10/13/2026,"GROCER 0412",-54.20,DEBIT_CARD,1945.80,,
CREDIT,10/09/2026,"ACH IN",1000.00,ACH_CREDIT,2000.00,,`,
    due: [
      ['2026-10-13', -5420],
      ['2026-10-09', 100000],
    ],
  },
  {
    name: 'GB: an app bank that takes a fee off one payment in six',
    text: `Type,Started Date,Completed Date,Description,Amount,Fee,Currency,State,Balance
TOPUP,2026-10-01 10:00:00,2026-10-01 10:00:05,Ann Reed,100.00,0.00,GBP,COMPLETED,100.00
CARD_PAYMENT,2026-10-02 10:00:00,2026-10-02 10:00:05,Bakery,-4.00,0.00,GBP,COMPLETED,96.00
CARD_PAYMENT,2026-10-03 10:00:00,2026-10-03 10:00:05,Bakery,-5.00,0.00,GBP,COMPLETED,91.00
CARD_PAYMENT,2026-10-04 10:00:00,2026-10-04 10:00:05,Taxi,-9.00,0.00,GBP,COMPLETED,82.00
TRANSFER,2026-10-05 10:00:00,2026-10-05 10:00:05,Ben Cole,-20.00,1.25,GBP,COMPLETED,60.75
CARD_PAYMENT,2026-10-06 10:00:00,2026-10-06 10:00:05,Bakery,-4.00,0.00,GBP,COMPLETED,56.75
CARD_PAYMENT,2026-10-07 10:00:00,2026-10-07 10:00:05,Taxi,-6.00,0.00,GBP,COMPLETED,50.75`,
    due: [
      ['2026-10-01', 10000],
      ['2026-10-02', -400],
      ['2026-10-03', -500],
      ['2026-10-04', -900],
      ['2026-10-05', -2125],
      ['2026-10-06', -400],
      ['2026-10-07', -600],
    ],
  },
  {
    name: 'US: a card that writes purchases below zero, with two dates',
    text: `Transaction Date,Post Date,Description,Category,Type,Amount,Memo
10/14/2026,10/15/2026,BOOKSHOP,Shopping,Sale,-23.50,
10/10/2026,10/11/2026,Payment Thank You,,Payment,300.00,`,
    due: [
      ['2026-10-14', -2350],
      ['2026-10-10', 30000],
    ],
  },
  {
    name: 'US: a card with debit and credit columns',
    text: `Transaction Date,Posted Date,Card No.,Description,Category,Debit,Credit
2026-10-14,2026-10-15,4321,BOOKSHOP,Merchandise,23.50,
2026-10-10,2026-10-11,4321,PAYMENT,Payment/Credit,,300.00`,
    due: [
      ['2026-10-14', -2350],
      ['2026-10-10', 30000],
    ],
  },
  {
    name: 'US: a summary above the rows, and a row that only tells the balance',
    text: `Description,,Summary Amt.
Beginning balance as of 10/01/2026,,"1,000.00"
Total credits,,"500.00"
Total debits,,"-75.25"
Ending balance as of 10/31/2026,,"1,424.75"

Date,Description,Amount,Running Bal.
10/01/2026,Beginning balance as of 10/01/2026,,"1,000.00"
10/14/2026,"PAYROLL","500.00","1,500.00"
10/20/2026,"POWER CO","-75.25","1,424.75"`,
    due: [
      ['2026-10-14', 50000],
      ['2026-10-20', -7525],
    ],
  },
  {
    name: 'US: positive amounts beside the word for their direction',
    text: `Account Number,Transaction Description,Transaction Date,Transaction Type,Transaction Amount,Balance
7788,Withdrawal to SAVINGS,10/20/26,Debit,50.00,450.00
7788,Monthly interest paid,10/15/26,Credit,1.25,500.00`,
    due: [
      ['2026-10-20', -5000],
      ['2026-10-15', 125],
    ],
  },
  {
    name: 'US: a title in quotation marks, withdrawals and deposits with currency signs',
    text: `"Transactions  for Checking account ...77 as of 10/31/2026 10:14:03 AM ET"
"Date","Status","Type","CheckNumber","Description","Withdrawal","Deposit","RunningBalance"
"10/30/2026","Posted","INTADJUST","","Interest Paid","","$0.12","$1,234.56"
"10/16/2026","Posted","VISA","","CORNER SHOP","$12.34","","$1,234.44"`,
    due: [
      ['2026-10-30', 12],
      ['2026-10-16', -1234],
    ],
  },
  {
    name: 'US: sums of a payment app, with a sign before the currency and rows of balances',
    text: `Account Statement - (@somebody) ,,,,,,,,,,
Account Activity,,,,,,,,,,
,ID,Datetime,Type,Status,Note,From,To,Amount (total),Amount (tip),Amount (fee),Beginning Balance,Ending Balance
,,,,,,,,,,,$100.00,
,3001,2026-10-05T14:12:08,Payment,Complete,Lunch,Ann Reed,Ben Cole,- $12.50,,,,
,3002,2026-10-09T08:00:00,Payment,Complete,Rent share,Cy Dunn,Ann Reed,+ $400.00,,,,
,,,,,,,,,,,,$487.50`,
    due: [
      ['2026-10-05', -1250],
      ['2026-10-09', 40000],
    ],
  },
  {
    name: 'US: card processor, with the fee taken off in its own column',
    text: `id,Type,Source,Amount,Fee,Net,Currency,Created (UTC),Available On (UTC),Description
txn_1,charge,ch_1,100.00,3.20,96.80,usd,2026-10-05 14:12,2026-10-07 00:00,Order 17
txn_2,payout,po_1,-96.80,0.00,-96.80,usd,2026-10-08 00:01,2026-10-08 00:00,PAYOUT`,
    due: [
      ['2026-10-05', 9680],
      ['2026-10-08', -9680],
    ],
  },
  {
    name: 'US: a budgeting program, with nothing written as zero',
    text: `"Account","Flag","Date","Payee","Category Group/Category","Category Group","Category","Memo","Outflow","Inflow","Cleared"
"Checking","","10/14/2026","Bakery","Food: Out","Food","Out","",$4.50,$0.00,"Cleared"
"Checking","","10/13/2026","Employer","Inflow: To be budgeted","Inflow","To be budgeted","",$0.00,"$1,500.00","Cleared"`,
    due: [
      ['2026-10-14', -450],
      ['2026-10-13', 150000],
    ],
  },
  {
    name: 'CA: money out and money in without headings, and no balance',
    text: `2026-10-13,"INSURANCE PREMIUM",88.20,
2026-10-14,"DIRECT DEPOSIT",,1250.00
2026-10-15,"COFFEE",4.75,`,
    due: [
      ['2026-10-13', -8820],
      ['2026-10-14', 125000],
      ['2026-10-15', -475],
    ],
  },
  {
    name: 'CA: the same with a balance',
    text: `10/13/2026,PREAUTH PAYMENT,88.20,,911.80
10/14/2026,PAYROLL,,1250.00,2161.80`,
    due: [
      ['2026-10-13', -8820],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'CA: a column for each currency, one of them empty',
    text: `"Account Type","Account Number","Transaction Date","Cheque Number","Description 1","Description 2","CAD$","USD$"
Chequing,01234-5678901,10/14/2026,,"MISC PAYMENT","GYM",-45.00,,
Chequing,01234-5678901,10/2/2026,,"PAYROLL DEPOSIT","",1500.00,,`,
    due: [
      ['2026-10-14', -4500],
      ['2026-10-02', 150000],
    ],
  },
  {
    name: 'GB: a current account with codes for its kinds',
    text: `Transaction Date,Transaction Type,Sort Code,Account Number,Transaction Description,Debit Amount,Credit Amount,Balance
14/10/2026,DEB,'11-22-33,12345678,PETROL,40.00,,960.00
13/10/2026,FPI,'11-22-33,12345678,J SMITH,,100.00,1000.00`,
    due: [
      ['2026-10-14', -4000],
      ['2026-10-13', 10000],
    ],
  },
  {
    name: 'GB: "Paid out" and "Paid in" below a preamble in a Windows encoding',
    text: `"Account Name:","Main ****12345"
"Account Balance:","£1,234.56"
"Available Balance: ","£1,234.56"

"Date","Transaction type","Description","Paid out","Paid in","Balance"
"14 Oct 2026","Visa purchase","BAKERY","£3.20","","£1,234.56"
"13 Oct 2026","Bank credit","J SMITH","","£100.00","£1,237.76"`,
    due: [
      ['2026-10-14', -320],
      ['2026-10-13', 10000],
    ],
  },
  {
    name: 'GB: an app bank, with both a signed amount and columns for out and in',
    text: `Transaction ID,Date,Time,Type,Name,Emoji,Category,Amount,Currency,Local amount,Local currency,Notes and #tags,Address,Receipt,Description,Category split,Money Out,Money In
tx_01,14/10/2026,09:10:11,Card payment,Boulangerie,,Eating out,-4.30,GBP,-5.00,EUR,,,,BOULANGERIE PARIS,,-4.30,
tx_02,15/10/2026,10:00:00,Faster payment,Ann Reed,,Income,50.00,GBP,50.00,GBP,,,,RENT,,,50.00`,
    due: [
      ['2026-10-14', -430],
      ['2026-10-15', 5000],
    ],
  },
  {
    name: 'GB: text in capitals with CR and DR behind the amounts',
    text: `Date,Narrative,Value,Account
14/10/2026,STANDING ORDER,120.00 DR,12345678
15/10/2026,BACS RECEIPT,"1,450.00 CR",12345678`,
    due: [
      ['2026-10-14', -12000],
      ['2026-10-15', 145000],
    ],
  },
  {
    name: 'IE: posted dates, and a balance on the last row of a day only',
    text: `Posted Account, Posted Transactions Date, Description1, Description2, Description3, Debit Amount, Credit Amount,Balance,Transaction Type
"933333 - 0123","13/10/2026","VDP-SHOP","","","12.99","","",Debit
"933333 - 0123","13/10/2026","VDC-TAXI","","","7.01","","980.00",Debit
"933333 - 0123","15/10/2026","WAGES","","","","1,020.00","2,000.00",Credit`,
    due: [
      ['2026-10-13', -1299],
      ['2026-10-13', -701],
      ['2026-10-15', 102000],
    ],
  },
  {
    name: 'AU: no headings, a signed amount in quotation marks and a balance with a plus',
    text: `14/10/2026,"-25.00","WOOL STORE SYDNEY","+975.00"
13/10/2026,"+1000.00","Salary","+1000.00"`,
    due: [
      ['2026-10-14', -2500],
      ['2026-10-13', 100000],
    ],
  },
  {
    name: 'AU: credits before debits, and debits with a minus',
    text: `Date,Description,Credit,Debit,Balance
14/10/2026,Direct Debit - Gym,,-30.00,470.00
13/10/2026,Deposit - Receipt 123456,500.00,,500.00`,
    due: [
      ['2026-10-14', -3000],
      ['2026-10-13', 50000],
    ],
  },
  {
    name: 'a fee that the bank gave back, with a minus among what went out',
    text: `Date,Description,Money out,Money in,Balance
14/10/2026,FEE REVERSED,-15.00,,930.00
14/10/2026,MONTHLY FEE,15.00,,915.00
13/10/2026,GROCER,70.00,,930.00
12/10/2026,SALARY,,1000.00,1000.00`,
    due: [
      ['2026-10-14', 1500],
      ['2026-10-14', -1500],
      ['2026-10-13', -7000],
      ['2026-10-12', 100000],
    ],
  },
  {
    name: 'the same in a week without any other fee, as the balance shows',
    text: `Date,Description,Money out,Money in,Balance
14/10/2026,SALARY,,1000.00,2115.00
13/10/2026,FEE REVERSED,-15.00,,1115.00
12/10/2026,SALES,,100.00,1100.00`,
    due: [
      ['2026-10-14', 100000],
      ['2026-10-13', 1500],
      ['2026-10-12', 10000],
    ],
  },
  {
    name: 'a week in which nothing else went out, and no balance',
    text: `Date,Description,Money out,Money in
13/10/2026,FEE REVERSED,-15.00,
12/10/2026,SALES,,100.00`,
    due: [
      ['2026-10-13', 1500],
      ['2026-10-12', 10000],
    ],
  },
  {
    name: 'a minus before all money out, and before a deposit that bounced, as the balance shows',
    text: `Date,Description,Withdrawals,Deposits,Balance
15/10/2026,FEE REVERSED,15.00,,225.00
14/10/2026,RETURNED DEPOSIT,,-90.00,210.00
13/10/2026,RENT,-600.00,,300.00
12/10/2026,POWER,-100.00,,900.00`,
    due: [
      ['2026-10-15', 1500],
      ['2026-10-14', -9000],
      ['2026-10-13', -60000],
      ['2026-10-12', -10000],
    ],
  },
  {
    name: 'US: a card with a minus before what came in, which is only a fee that was given back',
    text: `Date,Description,Debit,Credit
10/14/2026,LATE FEE REVERSED,,-29.00
10/13/2026,GROCER,100.00,`,
    due: [
      ['2026-10-14', 2900],
      ['2026-10-13', -10000],
    ],
  },
  {
    name: 'a card with a minus before what came in, and a payment that was returned',
    text: `Date,Description,Debit,Credit
2026-10-13,TAXI,12.00,
2026-10-14,PAYMENT THANK YOU,,-250.00
2026-10-15,SHOES,,-30.00
2026-10-16,RETURNED PAYMENT,,250.00`,
    due: [
      ['2026-10-13', -1200],
      ['2026-10-14', 25000],
      ['2026-10-15', 3000],
      ['2026-10-16', -25000],
    ],
  },
  {
    name: 'more payments that bounced than others, under "Paid in"',
    text: `Date,Description,Paid out,Paid in
15/10/2026,SALES,,240.00
14/10/2026,RETURNED ANN REED,,-30.00
14/10/2026,RETURNED BEN COLE,,-30.00
13/10/2026,RENT,45.00,`,
    due: [
      ['2026-10-15', 24000],
      ['2026-10-14', -3000],
      ['2026-10-14', -3000],
      ['2026-10-13', -4500],
    ],
  },
  {
    name: 'a cheque that bounced, alone under "Paid in"',
    text: `Date,Description,Paid out,Paid in
14/10/2026,RETURNED CHEQUE ANN REED,,-30.00
13/10/2026,RENT,45.00,`,
    due: [
      ['2026-10-14', -3000],
      ['2026-10-13', -4500],
    ],
  },
  {
    name: 'more direct debits that were returned than others, with a balance',
    text: `Date,Description,Debit,Credit,Balance
16/10/2026,RETURNED DIRECT DEBIT,-50.00,,550.00
17/10/2026,TAXI,10.00,,540.00
18/10/2026,RETURNED DIRECT DEBIT,-20.00,,560.00`,
    due: [
      ['2026-10-16', 5000],
      ['2026-10-17', -1000],
      ['2026-10-18', 2000],
    ],
  },
  {
    name: 'numbers of deposit slips, beside what was paid in',
    text: `Date,Deposit slip,Details,Paid out,Paid in
13/10/2026,1045,ANN REED,,300.00
14/10/2026,1046,BEN COLE,,12.00
15/10/2026,,TAXI,12.00,`,
    due: [
      ['2026-10-13', 30000],
      ['2026-10-14', 1200],
      ['2026-10-15', -1200],
    ],
  },
  {
    name: 'the same in a workbook without decimals, where a note stands for a number',
    text: `Date,Deposit slip,Details,Paid out,Paid in
13/10/2026,1045,ANN REED,,300
14/10/2026,none,TAXI,12,`,
    due: [
      ['2026-10-13', 30000],
      ['2026-10-14', -1200],
    ],
  },
  {
    name: 'only money out, marked with "D", and a fee that was given back',
    text: `Date,Description,Amount,D/C
14/10/2026,RENT,600.00,D
13/10/2026,FEE REVERSED,-15.00,D
12/10/2026,MONTHLY FEE,15.00,D`,
    due: [
      ['2026-10-14', -60000],
      ['2026-10-13', 1500],
      ['2026-10-12', -1500],
    ],
  },
  {
    name: 'US: a card with one column of charges, and a minus before what was paid',
    text: `Date,Merchant,Charge
10/14/2026,BISTRO,36.20
10/13/2026,GROCER,100.00
10/12/2026,PAYMENT,-136.20`,
    due: [
      ['2026-10-14', -3620],
      ['2026-10-13', -10000],
      ['2026-10-12', 13620],
    ],
  },
  {
    name: 'a card with one column of charges, and more payments than purchases',
    text: `Date,Merchant,Charge
12/10/2026,BAKERY,4.20
11/10/2026,PAYMENT THANK YOU,-100.00
07/10/2026,PAYMENT THANK YOU,-50.00`,
    due: [
      ['2026-10-12', -420],
      ['2026-10-11', 10000],
      ['2026-10-07', 5000],
    ],
  },
  {
    name: 'a card that marks only what was paid, in a column of its own',
    text: `Date,Transaction Details,Amount(in Rs),BillingAmountSign
12/11/2026,BAKERY,95.11,
07/11/2026,PAYMENT RECEIVED,1850.68,CR`,
    due: [
      ['2026-11-12', -9511],
      ['2026-11-07', 185068],
    ],
    person: { dateOrder: 'dmy' },
  },
  {
    name: 'a card that marks what was paid with "CR", and tells what is owed',
    text: `Date,Description,Amount,Balance
14/10/2026,TAXI,12.00,112.00
15/10/2026,SHOES,30.00,142.00
16/10/2026,PAYMENT,100.00 CR,42.00`,
    due: [
      ['2026-10-14', -1200],
      ['2026-10-15', -3000],
      ['2026-10-16', 10000],
    ],
  },
  {
    name: 'IN: an account that is always overdrawn, with "DR" behind the amount and behind the balance',
    text: `Sl. No.,Date,Description,Amount,Dr / Cr,Balance,Dr / Cr
3,13-10-2026,GRAND PIER LTD,"12,000.00",CR,"3,92,580.00",DR
2,12-10-2026,TELECOM SA,"2,000.00",DR,"4,04,580.00",DR
1,11-10-2026,MARKT,"1,500.00",DR,"4,02,580.00",DR`,
    due: [
      ['2026-10-13', 1200000],
      ['2026-10-12', -200000],
      ['2026-10-11', -150000],
    ],
  },
  {
    name: 'AU: the day without separators, and categories',
    text: `Bank Account,Date,Narrative,Debit Amount,Credit Amount,Balance,Categories,Serial
032000123456,14/10/2026,"EFTPOS DEBIT 0012345",25.00,,975.00,POS,
032000123456,13/10/2026,"DEPOSIT",,1000.00,1000.00,DEP,`,
    due: [
      ['2026-10-14', -2500],
      ['2026-10-13', 100000],
    ],
  },
  {
    name: 'NZ: year first, below a preamble with an opening balance of its own',
    text: `Created date / time : 31 October 2026 / 10:11:12
Bank 12; Branch 3456; Account 0123456-50 (Everyday)
From date 20261001
To date 20261031
Avail Bal : 975.00 as of 20261031
Ledger Balance : 975.00 as of 20261031
Date,Unique Id,Tran Type,Cheque Number,Payee,Memo,Amount

2026/10/13,2026101301,D/C,,"Employer","Wages",1000.00
2026/10/14,2026101401,EFTPOS,,"Dairy","",-25.00`,
    due: [
      ['2026-10-13', 100000],
      ['2026-10-14', -2500],
    ],
  },
  {
    name: 'DE: the standard export of a savings bank, with two-digit years',
    text: `"Auftragskonto";"Buchungstag";"Valutadatum";"Buchungstext";"Verwendungszweck";"Glaeubiger ID";"Mandatsreferenz";"Kundenreferenz (End-to-End)";"Sammlerreferenz";"Lastschrift Ursprungsbetrag";"Auslagenersatz Ruecklastschrift";"Beguenstigter/Zahlungspflichtiger";"Kontonummer/IBAN";"BIC (SWIFT-Code)";"Betrag";"Waehrung";"Info"
"DE001";"14.10.26";"14.10.26";"FOLGELASTSCHRIFT";"Strom Oktober";"DE98";"M-1";"R-1";"";"";"";"Stadtwerke";"DE002";"X";"-80,00";"EUR";"Umsatz gebucht"
"DE001";"01.10.26";"01.10.26";"GUTSCHRIFT";"Rechnung 1004";"";"";"R-2";"";"";"";"Kunde GmbH";"DE003";"X";"1.250,00";"EUR";"Umsatz gebucht"`,
    due: [
      ['2026-10-14', -8000],
      ['2026-10-01', 125000],
    ],
  },
  {
    name: 'DE: balance and its currency before the amount, below a long preamble',
    text: `Umsatzanzeige;Datei erstellt am: 31.10.2026 10:11
;
IBAN;DE00 1234 5678 9012 3456 78
Kontoname;Girokonto
Bank;Eine Bank
Kunde;Ann Reed
Zeitraum;01.10.2026 - 31.10.2026
Saldo;1.170,00;EUR

Sortierung;Datum absteigend

Buchung;Wertstellungsdatum;Auftraggeber/Empfänger;Buchungstext;Verwendungszweck;Saldo;Währung;Betrag;Währung
14.10.2026;14.10.2026;Stadtwerke;Lastschrift;Strom;1.170,00;EUR;-80,00;EUR
01.10.2026;01.10.2026;Kunde GmbH;Gutschrift;Rechnung 1004;1.250,00;EUR;1.250,00;EUR`,
    due: [
      ['2026-10-14', -8000],
      ['2026-10-01', 125000],
    ],
  },
  {
    name: 'DE: debits and credits apart ("Soll", "Haben"), with a footer',
    text: `Umsätze Girokonto;;;Kundennummer: 123 4567890
01.10.2026 - 31.10.2026
Letzter Kontostand;;;;1.250,00;EUR
Buchungstag;Wert;Umsatzart;Begünstigter / Auftraggeber;Verwendungszweck;IBAN;BIC;Kundenreferenz;Mandatsreferenz;Gläubiger ID;Fremde Gebühren;Betrag;Abweichender Empfänger;Anzahl der Aufträge;Anzahl der Schecks;Soll;Haben;Währung
14.10.2026;14.10.2026;SEPA-Lastschrift;Stadtwerke;Strom;DE1;X;;M-1;DE98;;;;;;-80,00;;EUR
15.10.2026;15.10.2026;SEPA-Gutschrift;Kunde GmbH;Rechnung;DE2;X;;;;;;;;;;1.250,00;EUR
Kontostand;15.10.2026;;;2.420,00;EUR`,
    due: [
      ['2026-10-14', -8000],
      ['2026-10-15', 125000],
    ],
  },
  {
    name: 'DE: a letter for debit or credit under "S/H"',
    text: `Buchungstag;Valuta;Text;Umsatz;S/H;Währung
14.10.2026;14.10.2026;Strom Oktober;80,00;S;EUR
15.10.2026;15.10.2026;Rechnung 1004;1.250,00;H;EUR`,
    due: [
      ['2026-10-14', -8000],
      ['2026-10-15', 125000],
    ],
  },
  {
    name: 'DE: a card, whose thousands have no decimals',
    text: `Beleg;Buchung;Beschreibung;Betrag (EUR);Ursprünglicher Betrag
13.10.2026;14.10.2026;Hotel Aurora;-1.250;-1.400,00 CHF
14.10.2026;15.10.2026;Bäckerei;-4,20;`,
    due: [
      ['2026-10-13', -125000],
      ['2026-10-14', -420],
    ],
  },
  {
    name: 'AT: no headings, the text first and the time behind the date',
    text: `AT001;"Bezahlung Karte                              MC/000002345";14.10.2026;13.10.2026;-23,90;EUR
AT001;"Gehalt Oktober";15.10.2026;15.10.2026;+2.100,00;EUR`,
    due: [
      ['2026-10-14', -2390],
      ['2026-10-15', 210000],
    ],
  },
  {
    name: 'CH: apostrophes between thousands, and the balance on some rows',
    text: `Kontonummer:;0123 00456789.01;
IBAN:;CH00 0012 3000 4567 8901 0;
Von:;2026-10-01;
Bis:;2026-10-31;
Anfangssaldo:;1'000.00;
Schlusssaldo:;3'270.00;
Bewertet in:;CHF;
Anzahl Transaktionen in diesem Zeitraum:;2;

Abschlussdatum;Abschlusszeit;Buchungsdatum;Valutadatum;Währung;Belastung;Gutschrift;Einzelbetrag;Saldo;Transaktions-Nr.;Beschreibung1;Beschreibung2;Beschreibung3;Fussnoten;
2026-10-14;;2026-10-14;2026-10-14;CHF;-230.00;;;3'270.00;9930287TI;"Strom AG";"Rechnung";"";;
2026-10-13;;2026-10-13;2026-10-13;CHF;;2'500.00;;3'500.00;9930288TI;"Kunde AG";"Gutschrift";"";;`,
    due: [
      ['2026-10-14', -23000],
      ['2026-10-13', 250000],
    ],
  },
  {
    name: 'CH: in French, with headings that end in a currency',
    text: `Date;Texte de notification;Crédit en CHF;Débit en CHF;Valeur;Solde en CHF
14.10.2026;ACHAT BOULANGERIE;;-12.50;14.10.2026;987.50
13.10.2026;VERSEMENT;1'000.00;;13.10.2026;1'000.00`,
    due: [
      ['2026-10-14', -1250],
      ['2026-10-13', 100000],
    ],
  },
  {
    name: 'FR: debit and credit after the reference, slashes with the day first',
    text: `Date de comptabilisation;Libelle simplifie;Libelle operation;Reference;Informations complementaires;Type operation;Categorie;Sous categorie;Debit;Credit;Date operation;Date de valeur;Pointage operation
14/10/2026;BOULANGERIE;CB BOULANGERIE FACT 131026;ABC123;;Carte bancaire;Alimentation;Pain;-4,20;;13/10/2026;14/10/2026;0
15/10/2026;VIREMENT SARL;VIR SARL DUPONT;ABC124;;Virement recu;Revenus;Ventes;;+1 250,00;15/10/2026;15/10/2026;0`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-15', 125000],
    ],
  },
  {
    name: 'FR: one signed amount beside the balance of today on every row',
    text: `dateOp;dateVal;label;category;categoryParent;supplierFound;amount;comment;accountNum;accountLabel;accountbalance
2026-10-14;2026-10-14;"CARTE 13/10/26 BOULANGERIE";"Alimentation";"Vie quotidienne";"boulangerie";-4,20;;00012345678;"Compte";1245.80
2026-10-15;2026-10-15;"VIR SARL DUPONT";"Virements";"Revenus";"sarl dupont";1 250,00;;00012345678;"Compte";1245.80`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-15', 125000],
    ],
  },
  {
    name: 'BE: accents, a decimal comma and details that look like dates',
    text: `Compte;Date de comptabilisation;Numéro d'extrait;Numéro de transaction;Compte contrepartie;Nom contrepartie contient;Rue et numéro;Code postal et localité;Transaction;Date valeur;Montant;Devise;BIC;Code pays;Communications
BE001;14/10/2026;00010;0123;BE002;BOULANGERIE;;;PAIEMENT 13/10/2026;13/10/2026;-4,20;EUR;;;
BE001;15/10/2026;00010;0124;BE003;SARL DUPONT;;;VIREMENT;15/10/2026;1250,00;EUR;;;FACTURE 1004`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-15', 125000],
    ],
  },
  {
    name: 'NL: "Af" and "Bij" in a column of their own, the day in eight digits',
    text: `"Datum";"Naam / Omschrijving";"Rekening";"Tegenrekening";"Code";"Af Bij";"Bedrag (EUR)";"Mutatiesoort";"Mededelingen";"Saldo na mutatie";"Tag"
"20261014";"Bakkerij";"NL001";"";"BA";"Af";"4,20";"Betaalautomaat";"Pasvolgnr: 001 13-10-2026 17:20";"1245,80";""
"20261013";"Klant BV";"NL001";"NL002";"OV";"Bij";"1250,00";"Overschrijving";"Factuur 1004";"1250,00";""`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'NL: no headings, balances before and after, tabs',
    text: `123456789\tEUR\t20261013\t1000,00\t995,80\t20261013\t-4,20\tBEA   NR:1 13.10.26/17.20 Bakkerij
123456789\tEUR\t20261014\t995,80\t2245,80\t20261014\t1250,00\tSEPA Overboeking Klant BV`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'ES: "Importe" and "Saldo", with the currency on each row and dashes between the parts of the date',
    text: `Movimientos de la cuenta;;;;
Titular;ANA RUIZ;;;
;;;;
F. Operación;F. Valor;Concepto;Importe;Saldo
13-10-2026;13-10-2026;PANADERIA;-4,20 EUR;1.245,80 EUR
12-10-2026;12-10-2026;TRANSFERENCIA DE CLIENTE SL;1.250,00 EUR;1.250,00 EUR`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-12', 125000],
    ],
  },
  {
    name: 'PT: a preamble with dates, and debit and credit apart',
    text: `Consultar saldos e movimentos à ordem - 31-10-2026

Conta ;0001 - EUR - Conta Extracto
Data de início ;01-10-2026
Data de fim ;31-10-2026

Data mov. ;Data valor ;Descrição ;Débito ;Crédito ;Saldo contabilístico ;Saldo disponível ;Categoria ;
13-10-2026;13-10-2026;COMPRA PADARIA ;4,20;;1.245,80;1.245,80;Diversos ;
14-10-2026;14-10-2026;TRF CLIENTE LDA ;;1.250,00;2.495,80;2.495,80;Diversos ;
 ; ; ; ; ;Saldo contabilístico ;2.495,80 ;`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'IT: "Entrate" before "Uscite", uscite with a minus',
    text: `Data_Operazione;Data_Valuta;Entrate;Uscite;Descrizione;Descrizione_Completa;Stato
13/10/2026;13/10/2026;;-4,20;PAGAMENTO POS;Panificio;Contabilizzato
14/10/2026;14/10/2026;1.250,00;;BONIFICO;Cliente SRL;Contabilizzato`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'IT: "Dare" and "Avere"',
    text: `Data contabile,Data valuta,Descrizione,Dare,Avere,Divisa
13/10/2026,13/10/2026,PANIFICIO,"4,20",,EUR
14/10/2026,14/10/2026,BONIFICO CLIENTE SRL,,"1.250,00",EUR`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'PL: headings with a hash, spaces between thousands and the currency behind',
    text: `Bank;;;
#Klient;;;
ANNA NOWAK;;;

#Za okres:;
01.10.2026;31.10.2026;

#Data operacji;#Opis operacji;#Rachunek;#Kategoria;#Kwota;#Saldo po operacji;
2026-10-13;"PIEKARNIA                       ";"Konto 0011";"Zakupy";-4,20 PLN;1 245,80 PLN;
2026-10-14;"PRZELEW KLIENT SP ZOO";"Konto 0011";"Wpływy";1 250,00 PLN;2 495,80 PLN;`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'PL: debits and credits apart ("Obciążenia", "Uznania")',
    text: `"Numer rachunku/karty","Data transakcji","Data rozliczenia","Rodzaj transakcji","Na konto/Z konta","Odbiorca/Zleceniodawca","Opis","Obciążenia","Uznania","Saldo","Waluta"
"PL001","2026-10-14","2026-10-14","Zakup kartą","","","Piekarnia","-4.20","","1245.80","PLN"
"PL001","2026-10-13","2026-10-13","Przelew","PL002","Klient","Faktura 1004","","1250.00","1250.00","PLN"`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'CZ: a preamble, days without leading zeros and a column "Objem"',
    text: `"accountId";"123"
"openingBalance";"1000,00"
"closingBalance";"2200,50"

"ID pohybu";"Datum";"Objem";"Měna";"Protiúčet";"Název protiúčtu";"Kód banky";"KS";"VS";"SS";"Poznámka";"Typ"
"26000000001";"9.10.2026";"-49,50";"CZK";"";"";"";"";"2345";"";"Pekařství";"Platba kartou"
"26000000002";"10.10.2026";"1250,00";"CZK";"2000";"Zákazník";"0800";"";"1004";"";"Faktura";"Příjem"`,
    due: [
      ['2026-10-09', -4950],
      ['2026-10-10', 125000],
    ],
  },
  {
    name: 'CZ: "Částka" with spaces in the date',
    text: `Datum zaúčtování;Název protiúčtu;Částka;Měna;Variabilní symbol;Zůstatek
13. 10. 2026;Pekařství;-49,50;CZK;2345;950,50
14. 10. 2026;Zákazník;1 250,00;CZK;1004;2 200,50`,
    due: [
      ['2026-10-13', -4950],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'SK: "Suma" beside the words "Debet" and "Kredit"',
    text: `Dátum zaúčtovania|Typ|Suma|Mena|Smer|Protiúčet|Poznámka
13.10.2026|Platba kartou|4,20|EUR|Debet||Pekáreň
14.10.2026|Prijatá platba|1250,00|EUR|Kredit|SK002|Faktúra 1004`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'HU: no headings, a letter for the direction and whole forints',
    text: `"11700000-00000000";"T";"-3500";"HUF";"20261013";"20261013";"96500";"";"PEKSEG";"VASARLAS"
"11700000-00000000";"J";"125000";"HUF";"20261014";"20261014";"221500";"";"VEVO KFT";"SZAMLA 1004"`,
    due: [
      ['2026-10-13', -350000],
      ['2026-10-14', 12500000],
    ],
  },
  {
    name: 'RO: "Debit" and "Credit" with months in words',
    text: `Titular cont: ANA POP,,,,
Data,,Detalii tranzactie,Debit,Credit
13 octombrie 2026,,Cumparare POS,"49,50",
14 octombrie 2026,,Incasare,,"1.250,00"`,
    due: [
      ['2026-10-13', -4950],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'LT: rows that tell the balances and the turnover',
    text: `"Sąskaitos Nr.","","Data","Gavėjas","Paaiškinimai","Suma","Valiuta","D/K","Įrašo Nr.","Kodas"
"LT001","10","2026-10-01","","Likutis pradžiai","1000.00","EUR","K","","AS"
"LT001","20","2026-10-13","KEPYKLA","PIRKINYS","4.20","EUR","D","2026101300001","K"
"LT001","20","2026-10-14","UAB KLIENTAS","Saskaita 1004","1250.00","EUR","K","2026101400001","MK"
"LT001","82","2026-10-31","","Apyvarta","4.20","EUR","D","","K2"
"LT001","86","2026-10-31","","Likutis pabaigai","2245.80","EUR","K","","LS"`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'EE: a signed sum beside a letter that says the same',
    text: `"Kliendi konto","Dokumendi number","Kuupäev","Saaja/maksja konto","Saaja/maksja nimi","Saaja panga kood","Tühi","Deebet/Kreedit (D/C)","Summa","Viitenumber","Arhiveerimistunnus","Selgitus","Teenustasu","Valuuta"
"EE001","1","2026-10-13","","PAGAR","","","D","-4.20","","RO001","Kaart","0.00","EUR"
"EE001","2","2026-10-14","EE002","KLIENT OÜ","","","C","1250.00","","RO002","Arve 1004","0.00","EUR"`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'DK: dots between thousands, and a mark for what was reconciled',
    text: `"Dato";"Tekst";"Beløb";"Saldo";"Status";"Afstemt"
"13.10.2026";"Bager";"-42,00";"12.458,00";"Udført";"Nej"
"14.10.2026";"Kunde ApS";"12.500,00";"24.958,00";"Udført";"Nej"`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 1250000],
    ],
  },
  {
    name: 'NO: "Ut av konto" and "Inn på konto"',
    text: `"Dato";"Forklaring";"Rentedato";"Ut fra konto";"Inn på konto"
"13.10.2026";"Varekjøp BAKER";"13.10.2026";"42,00";""
"14.10.2026";"Overføring KUNDE AS";"14.10.2026";"";"1250,00"`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'SE: several dates and numbers before "Belopp"',
    text: `* Transaktioner Period 2026-10-01 – 2026-10-31 Skapad 2026-10-31 10:11 CET
Radnummer,Clearingnummer,Kontonummer,Produkt,Valuta,Bokföringsdag,Transaktionsdag,Valutadag,Referens,Beskrivning,Belopp,Bokfört saldo
1,8327,9012345678,"Privatkonto",SEK,2026-10-14,2026-10-13,2026-10-14,"BAGERI","BAGERI",-42.00,1208.00
2,8327,9012345678,"Privatkonto",SEK,2026-10-13,2026-10-13,2026-10-13,"KUND AB","Insättning",1250.00,1250.00`,
    due: [
      ['2026-10-14', -4200],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'FI: a plus before what came in, and dates with dots',
    text: `Kirjauspäivä;Arvopäivä;Määrä EUROA;Laji;Selitys;Saaja/Maksaja;Saajan tilinumero;Viite;Viesti;Arkistointitunnus
13.10.2026;13.10.2026;-4,20;162;PANO;LEIPOMO;;;;20261013588000001
14.10.2026;14.10.2026;+1250,00;588;VIITESIIRTO;ASIAKAS OY;FI002;1009;;20261014588000002`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'TR: "Tutar" and "Bakiye"',
    text: `Tarih;Açıklama;İşlem Tutarı;Bakiye
13/10/2026;FIRIN;-42,00 TL;1.208,00 TL
14/10/2026;HAVALE;1.250,00 TL;2.458,00 TL`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'BR: a card app, whose purchases are positive',
    text: `date,title,amount
2026-10-13,Padaria,14.20
2026-10-14,Pagamento recebido,-250.00`,
    due: [
      ['2026-10-13', -1420],
      ['2026-10-14', 25000],
    ],
    person: { flipSign: true },
  },
  {
    name: 'BR: rows of balances among the transactions',
    text: `"Data","Dependencia Origem","Histórico","Data do Balancete","Número do documento","Valor",
"01/10/2026","","Saldo Anterior","","0","1000.00",
"13/10/2026","0000-0","Compra com Cartão - Padaria","","131720","-14.20",
"14/10/2026","1234-5","Transferência recebida - Cliente","","1004","1250.00",
"31/10/2026","","S A L D O","","0","2235.80",`,
    due: [
      ['2026-10-13', -1420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'BR: a letter behind each amount',
    text: `Data;Histórico;Valor;Saldo
13/10/2026;COMPRA PADARIA;14,20 D;985,80 C
14/10/2026;PIX RECEBIDO;1.250,00 C;2.235,80 C`,
    due: [
      ['2026-10-13', -1420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'MX: "Cargo" and "Abono", months in Spanish',
    text: `Fecha,Descripción,Referencia,Cargo,Abono,Saldo
13/oct/2026,PANADERIA,0001234567,"$42.00",,"$1,208.00"
14/oct/2026,SPEI RECIBIDO,0001234568,,"$1,250.00","$2,458.00"`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'IN: withdrawals and deposits, a cheque number that looks like money, lakhs and stars',
    text: `Account Branch :,MAIN ROAD
Account No :,50100012345678
Statement From :,01/10/2026,To,31/10/2026

Date,Narration,Chq./Ref.No.,Value Dt,Withdrawal Amt.,Deposit Amt.,Closing Balance
********,**********,**********,********,*********,*********,**********
13/10/26,UPI-BAKERY,0000628612345678,13/10/26,42.00,,"1,99,958.00"
14/10/26,NEFT CR-CLIENT,N287261234,14/10/26,,"1,00,000.00","2,99,958.00"`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 10000000],
    ],
  },
  {
    name: 'IN: "Dr." and "Cr." beside positive amounts',
    text: `Sl. No.,Date,Description,Amount,Dr / Cr,Balance,Dr / Cr
1,13-10-2026,UPI BAKERY,42.00,DR,"1,208.00",CR
2,14-10-2026,NEFT CLIENT,"1,250.00",CR,"2,458.00",CR`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'ZA: fees beside the amounts, which the balance contains',
    text: `Date,Description,Amount,Fee,Balance
2026/10/13,BAKERY,-42.00,-1.50,1206.50
2026/10/14,CLIENT EFT,1250.00,0.00,2456.50
2026/10/15,ATM,-200.00,-8.00,2248.50`,
    due: [
      ['2026-10-13', -4350],
      ['2026-10-14', 125000],
      ['2026-10-15', -20800],
    ],
  },
  {
    name: 'GB: an app bank with fees, started and completed times',
    text: `Type,Product,Started Date,Completed Date,Description,Amount,Fee,Currency,State,Balance
CARD_PAYMENT,Current,2026-10-13 10:11:12,2026-10-14 09:00:00,Bakery,-4.20,0.00,GBP,COMPLETED,995.80
TRANSFER,Current,2026-10-14 10:11:12,2026-10-14 10:11:13,To Ann,-100.00,0.50,GBP,COMPLETED,895.30
TOPUP,Current,2026-10-15 10:11:12,2026-10-15 10:11:13,Top-up,250.00,0.00,GBP,COMPLETED,1145.30`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', -10050],
      ['2026-10-15', 25000],
    ],
  },
  {
    name: 'SG: a reference column before debit and credit, and a blank line under the headings',
    text: `Account Details For:,Savings 001-2-345678

Transaction Date,Reference,Debit Amount,Credit Amount,Transaction Ref1,Transaction Ref2,Transaction Ref3

13 Oct 2026,POS,42.00, ,BAKERY,,
14 Oct 2026,IBG, ,1250.00,CLIENT PTE LTD,,`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'JP: yen without decimals, the year and the month in characters',
    text: `"年月日","お引出し","お預入れ","お取り扱い内容","残高"
"2026年10月13日","420","","パン","99,580"
"2026年10月14日","","125,000","フリコミ","224,580"`,
    due: [
      ['2026-10-13', -42000],
      ['2026-10-14', 12500000],
    ],
  },
  {
    name: 'the balance before each row, the newest last',
    text: `Date,Text,Amount,Balance before
13/10/2026,Bakery,-4.20,1000.00
14/10/2026,Client,1250.00,995.80
15/10/2026,Rent,-900.00,2245.80`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
      ['2026-10-15', -90000],
    ],
  },
  {
    name: 'a minus behind the amount, and a rate before it',
    text: `Datum;Tekst;Kurs;Beløb i valuta;Beløb
13-10-2026;Hotel;746,10;100,00-;746,10-
14-10-2026;Kunde;100,00;1.250,00;1.250,00`,
    due: [
      ['2026-10-13', -74610],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'parentheses for what went out',
    text: `Date,Payee,Amount
10/13/2026,Bakery,(4.20)
10/14/2026,Client,"1,250.00"`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'amounts without signs, whose balance tells what went out',
    text: `Date,Details,Amount,Balance
12/10/2026,Opening balance,,1000.00
13/10/2026,Bakery,4.20,995.80
14/10/2026,Client,1250.00,2245.80
15/10/2026,Rent,900.00,1345.80`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
      ['2026-10-15', -90000],
    ],
  },
  {
    name: 'US: a broker, with quantities, prices and fees before the amount, and a footer',
    text: `Run Date,Action,Symbol,Description,Type,Quantity,Price ($),Commission ($),Fees ($),Accrued Interest ($),Amount ($),Cash Balance ($),Settlement Date
10/14/2026,YOU BOUGHT,ABC,ABC CORP,Cash,10,25.50,1.00,0.05,,-256.05,743.95,10/16/2026
10/13/2026,DIVIDEND,XYZ,XYZ CORP,Cash,0,,,,,12.00,1000.00,

"The data and information in this spreadsheet is provided to you solely for your use."
Date downloaded 10/31/2026 10:11 am`,
    due: [
      ['2026-10-14', -25605],
      ['2026-10-13', 1200],
    ],
  },
  {
    name: 'CA: a card number in apostrophes, and a heading far above the rows',
    text: `Following data is valid as of 20261031101112 (Year/Month/Day/Hour/Minute/Second)

First Bank Card,Transaction Type,Date Posted, Transaction Amount,Description

'5007660123456789',DEBIT,20261014,-45.10,[PR]GROCER
'5007660123456789',CREDIT,20261015,1200.00,[DN]PAY`,
    due: [
      ['2026-10-14', -4510],
      ['2026-10-15', 120000],
    ],
  },
  {
    name: 'GB: a card without signs, whose rows say "Debit" or "Credit"',
    text: `Transaction Date,Posting Date,Billing Amount,Merchant,Merchant City,Merchant State,Merchant Postcode,Reference Number,Debit or Credit,SICMCC
14/10/2026,15/10/2026,£45.10,GROCER,LEEDS,,LS1,0123,Debit,5411
15/10/2026,15/10/2026,£300.00,PAYMENT,,,,0124,Credit,`,
    due: [
      ['2026-10-14', -4510],
      ['2026-10-15', 30000],
    ],
  },
  {
    name: 'DE: a letter for debit or credit under a blank heading, and the balances below the rows',
    text: `Bank Irgendwo eG

Umsatzanzeige

BLZ:;"12345678";;Datum:;"31.10.2026"
Konto:;"1234567";;Uhrzeit:;"10:11:12"
Abfrage von:;"Ann Reed";;Kontoinhaber:;"Ann Reed"

Zeitraum:;;von:;"01.10.2026";bis:;"31.10.2026"
Betrag in EUR:;;von:;" ";bis:;" "

"Buchungstag";"Valuta";"Auftraggeber/Zahlungsempfänger";"Empfänger/Zahlungspflichtiger";"Konto-Nr.";"IBAN";"BLZ";"BIC";"Vorgang/Verwendungszweck";"Kundenreferenz";"Währung";"Umsatz";" "

"14.10.2026";"14.10.2026";"Ann Reed";"Stadtwerke";"";"DE1";"";"X";"Lastschrift Strom";"";"EUR";"80,00";"S"
"13.10.2026";"13.10.2026";"Ann Reed";"Kunde GmbH";"";"DE2";"";"X";"Gutschrift Rechnung";"";"EUR";"1.250,00";"H"

"01.10.2026";;;;;;;;;"Anfangssaldo";"EUR";"1.000,00";"H"
"31.10.2026";;;;;;;;;"Endsaldo";"EUR";"2.170,00";"H"`,
    due: [
      ['2026-10-14', -8000],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'DE: whole amounts, where 1.250 is a thousand',
    text: `"Girokonto";"DE001"
"Kontostand vom 31.10.2026:";"1.170,00 €"
""
"Buchungsdatum";"Wertstellung";"Status";"Zahlungspflichtige*r";"Zahlungsempfänger*in";"Verwendungszweck";"Umsatztyp";"IBAN";"Betrag (€)";"Gläubiger-ID";"Mandatsreferenz";"Kundenreferenz"
"14.10.26";"14.10.26";"Gebucht";"Ann Reed";"Stadtwerke";"Strom";"Ausgang";"DE2";"-80";"DE98";"M1";""
"13.10.26";"13.10.26";"Gebucht";"Kunde GmbH";"Ann Reed";"Rechnung";"Eingang";"DE3";"1.250";"";"";""`,
    due: [
      ['2026-10-14', -8000],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'FR: no headings, below a line about the account that looks like a row',
    text: `Compte de chèques;Compte de chèques;****1234;31/10/2026;;1 234,56
14/10/2026;ACHAT CARTE;;CARTE 13/10 BOULANGERIE;-4,20
13/10/2026;VIREMENT RECU;;SARL DUPONT;1 250,00`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'FR: every amount in two currencies',
    text: `Numéro Compte   ;0123456A012
Type         ;CCP
Compte tenu en  ;euros
Date            ;31/10/2026
Solde (EUROS)   ;1245,80
Solde (FRANCS)   ;8171,91

Date;Libellé;Montant(EUROS);Montant(FRANCS)
14/10/2026;"ACHAT CB BOULANGERIE 13.10.26";-4,20;-27,55
13/10/2026;"VIREMENT DE SARL DUPONT";1250,00;8199,46`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'BE: a payment that was refused',
    text: `Volgnummer;Uitvoeringsdatum;Valutadatum;Bedrag;Valuta rekening;Rekeningnummer;Type verrichting;Tegenpartij;Naam van de tegenpartij;Mededeling;Details;Status;Reden van weigering
2026-00002;14/10/2026;13/10/2026;-4,20;EUR;BE1;Kaartbetaling;;BAKKER;;BETALING 13/10/2026;Geaccepteerd;
2026-00003;14/10/2026;14/10/2026;-500,00;EUR;BE1;Domiciliëring;;HUUR;;;Geweigerd;Saldo ontoereikend
2026-00001;13/10/2026;13/10/2026;1250,00;EUR;BE1;Overschrijving;BE2;Klant;Factuur;;Geaccepteerd;`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'NL: no headings, the balance before each amount, and a date in every third column',
    text: `13-10-2026,NL01,NL02,klant,,,,EUR,1000.00,EUR,1250.00,13-10-2026,13-10-2026,1234,OVB,5678,,'factuur 1004',1
14-10-2026,NL01,NL03,bakker,,,,EUR,2250.00,EUR,-4.20,14-10-2026,14-10-2026,1235,BEA,5679,,'bakkerij',1`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
    ],
  },
  {
    name: 'NL: no headings, and a word for debit or credit behind the amount',
    text: `"13-10-2026","NL01","1.250,00","Credit","Klant BV","NL02","ET","Factuur 1004","2.250,00"
"14-10-2026","NL01","4,20","Debet","Bakkerij","","BA","Betaalautomaat","2.245,80"`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
    ],
  },
  {
    name: 'PL: the amount of the purchase before that of the account',
    text: `Data transakcji;Data księgowania;Nazwa nadawcy;Nazwa odbiorcy;Szczegóły transakcji;Kwota operacji;Waluta operacji;Kwota w walucie rachunku;Waluta rachunku;Numer rachunku nadawcy;Numer rachunku odbiorcy
13-10-2026;14-10-2026;ANNA;HOTEL;Hotel;-100,00;EUR;-431,20;PLN;1;2
13-10-2026;13-10-2026;KLIENT;ANNA;Faktura;1250,00;PLN;1250,00;PLN;2;1`,
    due: [
      ['2026-10-13', -43120],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'CL: pesos in thousands, with a dot and no decimals',
    text: `Fecha;Descripción;Canal;Cargos;Abonos;Saldo
14/10/2026;PANADERIA;Internet;$4.200;;$95.800
15/10/2026;CLIENTE;Internet;;$125.000;$220.800`,
    due: [
      ['2026-10-14', -420000],
      ['2026-10-15', 12500000],
    ],
  },
  {
    name: 'ZA: money in before money out, and a fee that only the balance contains',
    text: `Nr,Account,Posting Date,Transaction Date,Description,Original Description,Parent Category,Category,Money In,Money Out,Fee,Balance
1,1234567890,2026-10-13,2026-10-13,Client,Payment Received: Client,Income,Other,1250.00,,,2250.00
2,1234567890,2026-10-14,2026-10-13,ATM,Cash Withdrawal,Cash,Cash,,-200.00,-10.00,2040.00
3,1234567890,2026-10-31,2026-10-31,Monthly Fee,Monthly Account Admin Fee,Fees,Fees,,,-7.50,2032.50`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -21000],
      ['2026-10-31', -750],
    ],
  },
  {
    name: 'ZA: no headings, the opening and the closing balance among the rows',
    text: `0,5678,BRANCH,0
ALL,0,123456789,0,0,0
OPEN,20261001,,1000.00,OPEN BALANCE,,0,0
HIST,20261013,,-42.00,PURCHASE,BAKERY,1234,0
HIST,20261014,##,1250.00,CREDIT TRANSFER,CLIENT,1234,0
CLOSE,20261031,,2208.00,CLOSE BALANCE,,0,0`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'JP: one signed column whose heading says in and out',
    text: `取引日,入出金(円),取引後残高(円),入出金内容
20261013,-420,99580,パン
20261014,125000,224580,振込`,
    due: [
      ['2026-10-13', -42000],
      ['2026-10-14', 12500000],
    ],
  },
  {
    name: 'a marketplace, whose fees lead to a total',
    text: `"Includes all transactions"
"All amounts in USD, unless specified"
"date/time","settlement id","type","order id","sku","description","quantity","marketplace","product sales","selling fees","fba fees","other","total"
"Oct 14, 2026 9:08:10 AM PDT","123456","Order","111-1","SKU1","Bread","1","US","45","-6.75","-3","0","35.25"
"Oct 15, 2026 9:08:10 AM PDT","123456","Transfer","","","To account ending in: 123","","","0","0","0","-1,000.50","-1,000.50"`,
    due: [
      ['2026-10-14', 3525],
      ['2026-10-15', -100050],
    ],
  },
  {
    name: 'payouts of a web shop, whose charges are only a part of the total',
    text: `Payout Date,Status,Charges,Refunds,Adjustments,Fees,Total,Currency
2026-10-14,paid,120.00,-20.00,0.00,-3.50,96.50,USD
2026-10-13,paid,50.00,0.00,0.00,-1.75,48.25,USD`,
    due: [
      ['2026-10-14', 9650],
      ['2026-10-13', 4825],
    ],
  },
  {
    name: 'an app bank, with a payment that was taken back and one that is pending',
    text: `Type,Product,Started Date,Completed Date,Description,Amount,Fee,Currency,State,Balance
CARD_PAYMENT,Current,2026-10-13 10:11:12,2026-10-14 09:00:00,Bakery,-4.20,0.00,GBP,COMPLETED,995.80
CARD_PAYMENT,Current,2026-10-14 10:11:12,,Hotel,-500.00,0.00,GBP,REVERTED,
TOPUP,Current,2026-10-15 10:11:12,2026-10-15 10:11:13,Top-up,250.00,0.00,GBP,COMPLETED,1245.80
CARD_PAYMENT,Current,2026-10-15 11:12:13,,Garage,-80.00,0.00,GBP,PENDING,`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-15', 25000],
    ],
  },
  {
    name: 'a till, with gross and net sales before the net total',
    text: `Date,Time,Time Zone,Gross Sales,Discounts,Service Charges,Net Sales,Gift Card Sales,Tax,Tip,Partial Refunds,Total Collected,Source,Card,Cash,Fees,Net Total,Transaction ID,Description
2026-10-14,10:11:12,Eastern Time,$10.00,$0.00,$0.00,$10.00,$0.00,$0.80,$1.00,$0.00,$11.80,Register,$11.80,$0.00,-$0.41,$11.39,abc,Coffee
2026-10-13,10:11:12,Eastern Time,$20.00,$0.00,$0.00,$20.00,$0.00,$1.60,$0.00,$0.00,$21.60,Register,$21.60,$0.00,-$0.66,$20.94,abd,Bread`,
    due: [
      ['2026-10-14', 1139],
      ['2026-10-13', 2094],
    ],
  },
  {
    name: 'NL: a card, with the amount in its own currency after the foreign one',
    text: `"Transactiedatum";"Boekdatum";"Omschrijving";"Kaartnummer";"Debet / Credit";"Valuta";"Bedrag";"Bedrag in EUR"
"13-10-2026";"14-10-2026";"HOTEL";"1234";"D";"USD";"100,00";"92,34"
"14-10-2026";"14-10-2026";"GEINCASSEERD";"";"C";"EUR";"300,00";"300,00"`,
    due: [
      ['2026-10-13', -9234],
      ['2026-10-14', 30000],
    ],
  },
  {
    name: 'FI: a dash in every column without a value',
    text: `Kirjauspäivä;Maksupäivä;Summa;Tapahtumalaji;Maksaja;Saajan nimi;Saajan tilinumero;Saajan BIC-tunnus;Viitenumero;Viesti;Arkistointitunnus
14.10.2026;13.10.2026;-4,20;KORTTIOSTO;ANN;LEIPOMO;-;-;-;-;20261014/593619/000001
13.10.2026;13.10.2026;+1250,00;TILISIIRTO;ASIAKAS;ANN;FI1;SBAN;1009;-;20261013/593619/000002`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'CH: the days of the period on every row',
    text: `Date de valorisation;Banking relationship;Portefeuille;Produit;IBAN;Monn.;Date du;Au;Description;Date de transaction;Date de comptabilisation;Date de valeur;Description 1;Description 2;Description 3;N° de transaction;Cours de devises de la transaction;Sous-montant;Débit;Crédit;Solde
31.10.2026;0243 00123456;;0243 00123456.01;CH1;CHF;01.10.2026;31.10.2026;Compte;14.10.2026;14.10.2026;13.10.2026;"BOULANGERIE";"Achat";"";9930287TI1;;;4.20;;1'245.80
31.10.2026;0243 00123456;;0243 00123456.01;CH1;CHF;01.10.2026;31.10.2026;Compte;13.10.2026;13.10.2026;13.10.2026;"CLIENT SA";"Virement";"";9930287TI2;;;;1'250.00;1'250.00`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'two-digit years that change while the day stays',
    text: `Date,Text,Amount\n15/11/25,Interest,1.00\n15/12/25,Interest,1.00\n15/01/26,Interest,1.00`,
    due: [
      ['2025-11-15', 100],
      ['2025-12-15', 100],
      ['2026-01-15', 100],
    ],
  },
  {
    name: 'two-digit years before the month',
    text: `26-10-13;0;;;Bread;-4,20;Food;\n26-10-14;0;;;Pay;1250,00;Pay;`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'money in before money out without headings, as the balance tells',
    text: `20/10/2026,Pay,100.00,,1100.00\n21/10/2026,Shop,,50.00,1050.00\n22/10/2026,Pay,25.00,,1075.00`,
    due: [
      ['2026-10-20', 10000],
      ['2026-10-21', -5000],
      ['2026-10-22', 2500],
    ],
  },
  {
    name: 'amounts without signs, and no balance before the first: that one is left to the person',
    text: `Date,Description,Amount,Balance\n20/10/2026,Shop,5.75,1250.00\n21/10/2026,Shop,5.00,1245.00\n22/10/2026,Shop,45.00,1200.00`,
    due: [
      ['2026-10-21', -500],
      ['2026-10-22', -4500],
    ],
  },
  {
    name: 'whole lines in quotation marks',
    text: `"Date,Description,Amount"\n"10/13/2026,""Bakery, the"",-4.20"\n"10/14/2026,Client,1250.00"`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'a column of plus and minus',
    text: `Datum;+/-;Bedrag;Omschrijving\n13-10-2026;-;4,20;Bakker\n14-10-2026;+;1250,00;Klant`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'a typographic minus',
    text: `Datum;Text;Belopp\n2026-10-13;Bageri;−42,00\n2026-10-14;Kund;1 250,00`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'a card that marks only what came in',
    text: `Date,Description,Amount\n13/10/2026,SHOP,45.00\n14/10/2026,PAYMENT THANK YOU,500.00CR`,
    due: [
      ['2026-10-13', -4500],
      ['2026-10-14', 50000],
    ],
  },
  {
    name: 'a reference with decimals before the amount',
    text: `Date,Reference,Description,Value
20/10/2026,100234.50,Hotel,-92.34
21/10/2026,100235.50,Shop,-10.00`,
    due: [
      ['2026-10-20', -9234],
      ['2026-10-21', -1000],
    ],
  },
  {
    name: 'a row number that grows by the exchange rate',
    text: `Nr;Datum;Text;Betrag;Kurs\n1;13.10.2026;Abo;-5,00;1,0\n2;14.10.2026;Abo;-5,00;1,0\n3;15.10.2026;Abo;-5,00;1,0`,
    due: [
      ['2026-10-13', -500],
      ['2026-10-14', -500],
      ['2026-10-15', -500],
    ],
  },
  {
    name: 'a preamble with more words than there are headings',
    text: `Account,Name,Currency,Type
MAIN,ANN,EUR,Current
Date,Description,Amount
13/10/2026,Bakery,-4.20
14/10/2026,Client,1250.00`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
    ],
  },
  {
    name: 'KR: won without decimals or separators',
    text: `거래일시,적요,출금액,입금액,잔액
2026.10.13 10:11:12,빵집,4200,0,95800
2026.10.14 10:11:12,고객,0,15000000,15095800`,
    due: [
      ['2026-10-13', -420000],
      ['2026-10-14', 1500000000],
    ],
  },
  {
    name: 'a column that names the kind of card on every row',
    text: `Date,Card,Description,Amount
13/10/2026,Debit,Bakery,-4.20
14/10/2026,Debit,Refund,4.20`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 420],
    ],
  },
  {
    name: 'DE: a debit that was taken back',
    text: `Datum;Text;Betrag;S/H
13.10.2026;Bäcker;4,20;S
14.10.2026;Kunde;1.250,00;H
15.10.2026;Storno Bäcker;-4,20;S`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 125000],
      ['2026-10-15', 420],
    ],
  },
  {
    name: 'TH: headings in no list, and money in before money out',
    text: `วันที่,รายการ,ฝาก,ถอน,ยอดคงเหลือ
13/10/2026,a,,42.00,958.00
14/10/2026,b,1250.00,,2208.00
15/10/2026,c,,8.00,2200.00`,
    due: [
      ['2026-10-13', -4200],
      ['2026-10-14', 125000],
      ['2026-10-15', -800],
    ],
  },
  {
    name: 'a register with "Payment" beside "Deposit"',
    text: `Date,Ref No.,Payee,Memo,Payment,Deposit,Reconciliation Status,Balance,Type,Account
10/14/2026,1044,Bookshop,Books,23.50,,Cleared,1476.50,Expense,Office
10/13/2026,,Employer,Pay,,1500.00,Cleared,1500.00,Deposit,Income`,
    due: [
      ['2026-10-14', -2350],
      ['2026-10-13', 150000],
    ],
  },
  {
    name: 'the register of a card, with "Payment" beside "Charge"',
    text: `Date,Ref No.,Payee,Memo,Charge,Payment,Balance
10/14/2026,,Bookshop,Books,23.50,,23.50
10/15/2026,,Bank,Pay off,,20.00,3.50`,
    due: [
      ['2026-10-14', -2350],
      ['2026-10-15', 2000],
    ],
  },
  {
    name: 'sales by card, of which some cards are debit cards',
    text: `id,Created date (UTC),Amount,Currency,Description,Status,Card Brand,Card Funding
ch_1,2026-10-14 10:11,100.00,usd,Order 1,Paid,Visa,debit
ch_2,2026-10-13 10:11,50.00,usd,Order 2,Paid,Visa,credit`,
    due: [
      ['2026-10-14', 10000],
      ['2026-10-13', 5000],
    ],
  },
  {
    name: 'payments that were paid out',
    text: `id,created_at,charge_date,amount,description,currency,status
PM1,2026-10-10T10:11:12.123Z,2026-10-14,100.00,October,GBP,paid_out
PM2,2026-10-10T10:11:12.123Z,2026-10-14,50.00,October,GBP,paid_out`,
    due: [
      ['2026-10-14', 10000],
      ['2026-10-14', 5000],
    ],
  },
  {
    name: 'AU: a total after the subtotal, what was rounded up, and the fee',
    text: `Time,Transaction Type,Payee,Subtotal (AUD),Currency,Round Up (AUD),Fee (AUD),Total (AUD),Settled Date
2026-10-14T09:10:11+11:00,Purchase,Wool Store,-24.50,AUD,-0.50,0,-25.00,2026-10-15T09:10:11+11:00
2026-10-13T09:10:11+11:00,Salary,Employer,1000.00,AUD,0,0,1000.00,2026-10-13T09:10:11+11:00`,
    due: [
      ['2026-10-15', -2500],
      ['2026-10-13', 100000],
    ],
  },
  {
    name: 'RU: "Дебет" and "Кредит"',
    text: `Дата;Номер;Дебет;Кредит;Контрагент;Назначение платежа
14.10.2026;12;420,00;;Пекарня;Хлеб
13.10.2026;11;;12500,00;Клиент;Счет 1004`,
    due: [
      ['2026-10-14', -42000],
      ['2026-10-13', 1250000],
    ],
  },
  {
    name: 'DE: "Einzahlung" before "Auszahlung"',
    text: `Datum;Text;Einzahlung;Auszahlung
14.10.2026;Bäckerei;;25,00
13.10.2026;Kunde;1000,00;`,
    due: [
      ['2026-10-14', -2500],
      ['2026-10-13', 100000],
    ],
  },
  {
    name: 'payments before receipts, and a row without money',
    text: `Date,Details,Payments,Receipts,Balance
14/10/2026,SHOP,25.00,,975.00
13/10/2026,CLIENT,,1000.00,1000.00
12/10/2026,ACCOUNT OPENED,,0.00,0.00`,
    due: [
      ['2026-10-14', -2500],
      ['2026-10-13', 100000],
    ],
  },
  {
    name: 'US: a card that writes purchases as positive, and says how the bill was paid',
    text: `Date,Description,Card Member,Account #,Amount
10/14/2026,BAKERY 12,ANN REED,-11002,4.20
10/13/2026,HOTEL AURORA,ANN REED,-11002,189.55
10/12/2026,AUTOPAY PAYMENT - THANK YOU,ANN REED,-11002,-300.00`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', -18955],
      ['2026-10-12', 30000],
    ],
  },
  {
    name: 'US: a card that names its purchases, which are positive',
    text: `Transaction Date,Clearing Date,Description,Merchant,Category,Type,Amount (USD),Purchased By
10/14/2026,10/15/2026,"BAKERY 12","Bakery","Restaurants","Purchase","4.20","Ann Reed"
10/12/2026,10/12/2026,"DEPOSIT FROM ACCOUNT ENDING IN 1234","Deposit","Payment","Payment","-300.00","Ann Reed"
10/10/2026,10/11/2026,"FUEL 4411","Fuel","Gas","Purchase","38.10","Ann Reed"`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-12', 30000],
      ['2026-10-10', -3810],
    ],
  },
  {
    name: 'a tenant who paid a deposit, and thanks nobody',
    text: `Date,Category,Payee,Amount
13/10/2026,Deposit,LANDLORD,-900.00
14/10/2026,Sales,CLIENT,1250.00
15/10/2026,Food,CARD PAYMENT - THANK YOU BAKERY,-4.20`,
    due: [
      ['2026-10-13', -90000],
      ['2026-10-14', 125000],
      ['2026-10-15', -420],
    ],
  },
  {
    name: 'US: the direction within the words for the kind',
    text: `Date,Type,Description,Amount
10/14/2026,ACH Debit,POWER CO,80.00
10/13/2026,ACH Credit,GRAND PIER HOTEL,1250.00
10/12/2026,Wire debit,SUPPLIER LTD,450.00
10/11/2026,Debit Card Purchase,BAKERY,4.20`,
    due: [
      ['2026-10-14', -8000],
      ['2026-10-13', 125000],
      ['2026-10-12', -45000],
      ['2026-10-11', -420],
    ],
  },
  {
    name: 'the ledger of another program, where debit means money in, as the balance tells',
    text: `Account Transactions,,,,,,
Date,Source,Description,Reference,Debit,Credit,Running Balance
Opening Balance,,,,"1,000.00",,"1,000.00"
13 Oct 2026,Receivable Payment,Grand Pier,INV-1004,"1,250.00",,"2,250.00"
14 Oct 2026,Spend Money,Bakery,,,4.20,"2,245.80"
15 Oct 2026,Spend Money,Rent,,,900.00,"1,345.80"`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
      ['2026-10-15', -90000],
    ],
  },
  {
    name: 'the ledger of another program, as the kinds of its entries tell',
    text: `Type,Date,Num,Name,Memo,Split,Debit,Credit
Deposit,10/13/2026,,Grand Pier,Invoice 1004,1200 Accounts Receivable,1250.00,
Check,10/14/2026,1044,Bakery,Bread,6100 Meals,,4.20`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
    ],
  },
  {
    name: 'a card whose balance tells what is owed, under "Debit" and "Credit"',
    text: `Date,Details,Debit,Credit,Balance
13/10/2026,BAKERY,4.20,,304.20
14/10/2026,PAYMENT RECEIVED - THANK YOU,,300.00,4.20
15/10/2026,HOTEL,189.55,,193.75`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 30000],
      ['2026-10-15', -18955],
    ],
  },
  {
    name: 'a card whose balance is called what is owed, so that nothing else has to tell it',
    text: `Date,Details,Debit,Credit,Balance owed
13/10/2026,BAKERY,4.20,,304.20
14/10/2026,ONLINE TRANSFER,,300.00,4.20
15/10/2026,HOTEL,189.55,,193.75`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', 30000],
      ['2026-10-15', -18955],
    ],
  },
  {
    name: 'a payment service that changed money for a purchase abroad: only the account’s own currency counts',
    text: `"Date","Name","Type","Status","Currency","Gross","Fee","Net","Balance"
"10/13/2026","Grand Pier","Payment","Completed","USD","100.00","-3.20","96.80","96.80"
"10/14/2026","Hôtel Aurore","Payment","Completed","EUR","-50.00","0.00","-50.00","-50.00"
"10/14/2026","","Currency Conversion","Completed","EUR","50.00","0.00","50.00","0.00"
"10/14/2026","","Currency Conversion","Completed","USD","-55.10","0.00","-55.10","41.70"`,
    due: [
      ['2026-10-13', 9680],
      ['2026-10-14', -5510],
    ],
  },
  {
    name: 'DE: two columns "Betrag", the second in the currency of the account',
    text: `Belegdatum;Umsatz;Betrag;Währung;Kurs;Betrag;Währung
13.10.2026;Hotel Aurora;-100,00;USD;1,0829;-92,34;EUR
12.10.2026;Bäckerei;-4,20;EUR;;-4,20;EUR`,
    due: [
      ['2026-10-13', -9234],
      ['2026-10-12', -420],
    ],
  },
  {
    name: 'TR: a time that a hyphen joins to the date',
    text: `Tarih/Saat;Kanal;İşlem Tutarı;Bakiye;Açıklama
14/10/2026-10:11:12;POS;-42,00;1.208,00;FIRIN
13/10/2026-09:11:12;ŞUBE;1.250,00;1.250,00;MÜŞTERİ`,
    due: [
      ['2026-10-14', -4200],
      ['2026-10-13', 125000],
    ],
  },
  {
    name: 'a payment service that keeps a balance in each currency: the signs tell the direction, and not the balance',
    text: `Date,Name,Currency,Net,Balance
10/13/2026,Ann Reed,USD,120.34,620.34
10/13/2026,Ben Cole,USD,48.00,668.34
10/14/2026,Paper,USD,-21.00,647.34
10/14/2026,,USD,-100.00,547.34
10/14/2026,Cy Dunn,USD,29.10,576.44
10/15/2026,Ann Reed,USD,-25.00,551.44
10/15/2026,Taxi,USD,-28.11,523.33
10/16/2026,Hans Maier,EUR,95.76,0.00
10/16/2026,,EUR,-95.76,0.00
10/16/2026,,USD,101.02,624.35
10/17/2026,Mary Major,USD,42.94,667.29
10/18/2026,Paper,USD,-7.29,660.00`,
    due: [
      ['2026-10-13', 12034],
      ['2026-10-13', 4800],
      ['2026-10-14', -2100],
      ['2026-10-14', -10000],
      ['2026-10-14', 2910],
      ['2026-10-15', -2500],
      ['2026-10-15', -2811],
      ['2026-10-16', 10102],
      ['2026-10-17', 4294],
      ['2026-10-18', -729],
    ],
  },
  {
    name: 'letters for the kind of payment, which are no directions',
    text: `Date,Type,Description,Amount
14/10/2026,C,BAKERY,-4.20
13/10/2026,S,SALARY,1250.00
12/10/2026,C,FUEL,-40.00`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 125000],
      ['2026-10-12', -4000],
    ],
  },
  {
    name: 'FR: balances with their day among the rows, in the same column as the amounts',
    text: `Date;Libellé;Montant
01/10/2026;SOLDE AU 01/10/2026;1000,00
13/10/2026;CLIENT;1250,00
14/10/2026;BOULANGERIE;-4,20
31/10/2026;SOLDE AU 31/10/2026;2245,80`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
    ],
  },
  {
    name: 'FR: an app bank, with a payment that was taken back, and a fee that only the balance contains',
    text: `Type,Produit,Date de début,Date de fin,Description,Montant,Frais,Devise,État,Solde
Paiement,Actuel,2026-10-13 10:11:12,2026-10-14 09:00:00,Boulangerie,-4.20,0.00,EUR,TERMINÉ,995.80
Paiement,Actuel,2026-10-14 10:11:12,,Hôtel,-500.00,0.00,EUR,ANNULÉ,
Transfert,Actuel,2026-10-15 10:11:12,2026-10-15 10:11:13,Vers Anne,-100.00,0.50,EUR,TERMINÉ,895.30`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-15', -10050],
    ],
  },
  {
    name: 'CA: a card without headings, whose balance tells what is owed',
    text: `10/14/2026,BAKERY TORONTO,4.20,,304.20
10/13/2026,PAYMENT - THANK YOU,,300.00,300.00
10/12/2026,HOTEL,189.55,,600.00`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 30000],
      ['2026-10-12', -18955],
    ],
  },
  {
    name: 'BR: the amount in dollars, which is mostly zero, before that in the currency of the account',
    text: `Data de Compra;Categoria;Descrição;Valor (em US$);Cotação (em R$);Valor (em R$)
14/10/2026;Alimentação;PADARIA;0;0;14.20
13/10/2026;Hotel;HOTEL;100.00;5.10;510.00`,
    due: [
      ['2026-10-14', -1420],
      ['2026-10-13', -51000],
    ],
    person: { flipSign: true },
  },
  {
    name: 'TH: years of the Buddhist calendar',
    text: `Date,Time,Transaction,Withdrawal,Deposit,Balance
14/10/2569,10:11,BAKERY,420.00,,12080.00
13/10/2569,09:11,CLIENT,,12500.00,12500.00`,
    due: [
      ['2026-10-14', -42000],
      ['2026-10-13', 1250000],
    ],
  },
  {
    name: 'CA: no headings, and purchases alone, beside an empty column for money in',
    text: `10/14/2026,BAKERY,4.20,,991.60
10/13/2026,FUEL,40.00,,995.80
10/12/2026,SHOP,12.00,,1035.80`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', -4000],
      ['2026-10-12', -1200],
    ],
  },
  {
    name: 'two columns under headings in no list, of which one has minuses',
    text: `Wann;Was;Weg;Her
13.10.2026;Kunde;;1.250,00
14.10.2026;Bäckerei;-4,20;
15.10.2026;Strom;-80,00;`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
      ['2026-10-15', -8000],
    ],
  },
  {
    name: 'DE: a letter for the direction that is the same on every row, under "S/H"',
    text: `Datum;Text;Umsatz;S/H;Saldo
13.10.2026;Bäckerei;4,20;S;995,80
14.10.2026;Strom;80,00;S;915,80`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', -8000],
    ],
  },
  {
    name: 'descriptions that speak of deposits and debits, under headings that tell the direction',
    text: `Buchungstag;Buchungstext;Betrag in Fremdwährung;Fremdwährung;Kurs;Soll;Haben
02.09.2026;DIRECT DEBIT GYM, GIVEN BACK;440,07;CHF;1,0829;;406,38
03.09.2026;ACH CREDIT TO CLIENT;;;;156,24;`,
    due: [
      ['2026-09-02', 40638],
      ['2026-09-03', -15624],
    ],
  },
  {
    name: 'IN: a card that marks only what came in, in a column of its own, with waves around each bar',
    text: `Transaction type~|~DATE~|~Description~|~AMT~|~Debit / Credit
Domestic~|~14/10/2026~|~BAKERY~|~420.00~|~
Domestic~|~12/10/2026~|~PAYMENT RECEIVED~|~3000.00~|~Cr`,
    due: [
      ['2026-10-14', -42000],
      ['2026-10-12', 300000],
    ],
  },
  {
    name: 'FR: no headings, and the balance in a last row that has no description',
    text: `13/10/2026;1250,00;Virement;;VIR SARL DUPONT;;0;Divers
14/10/2026;-4,20;Carte;;CB BOULANGERIE;;0;Divers
31/10/2026;1245,80;;00123 012345X;;;`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
    ],
  },
  {
    name: 'whole amounts among others, with letters behind each',
    text: `Date,Description,Amount,Balance
13/10/2026,CLIENT,1250 CR,1250 CR
14/10/2026,BAKERY,4.2 DR,1245.8 CR
15/10/2026,RENT,900.55(Dr),345.25(Cr)`,
    due: [
      ['2026-10-13', 125000],
      ['2026-10-14', -420],
      ['2026-10-15', -90055],
    ],
  },
  {
    name: 'CL: thousands with dots, and no amount that shows it',
    text: `Fecha;Descripción;Cargos;Abonos
14/10/2026;PANADERIA;4.200;
15/10/2026;CLIENTE;;125.000`,
    due: [
      ['2026-10-14', -420000],
      ['2026-10-15', 12500000],
    ],
  },
  {
    name: 'JP: whole amounts without headings, with a balance',
    text: `2026/10/13,フリコミ,,125000,125000
2026/10/14,パン,420,,124580
2026/10/15,カード,12500,,112080`,
    due: [
      ['2026-10-13', 12500000],
      ['2026-10-14', -42000],
      ['2026-10-15', -1250000],
    ],
  },
  {
    name: 'a payout that is the total less the fee, beside a net amount without tax',
    text: `Date,Type,Description,Total,Net,Tax,Fee,Payout
2026-10-14,Sale,Bread,10.00,9.35,0.65,0.17,9.83
2026-10-13,Sale,Cake,20.00,18.69,1.31,0.34,19.66`,
    due: [
      ['2026-10-14', 983],
      ['2026-10-13', 1966],
    ],
  },
  {
    name: 'FR: a shop called "Merci", which is no thanks for a paid bill',
    text: `Date;Libellé;Montant
13/10/2026;VIREMENT CLIENT A;100,00
14/10/2026;VIREMENT CLIENT B;250,00
15/10/2026;PRELEVEMENT MERCI HANDY SAS;-20,00`,
    due: [
      ['2026-10-13', 10000],
      ['2026-10-14', 25000],
      ['2026-10-15', -2000],
    ],
  },
  {
    name: 'a card processor: what it calls a charge came in',
    text: `id,Type,Amount,Fee,Net,Currency,Created (UTC),Description
txn_1,charge,100.00,3.20,96.80,usd,2026-10-05 14:12,Order 17
txn_2,charge,50.00,1.75,48.25,usd,2026-10-06 14:12,Order 18
txn_3,charge,20.00,0.88,19.12,usd,2026-10-07 14:12,Order 19
txn_4,payout,-164.17,0.00,-164.17,usd,2026-10-08 00:01,PAYOUT`,
    due: [
      ['2026-10-05', 9680],
      ['2026-10-06', 4825],
      ['2026-10-07', 1912],
      ['2026-10-08', -16417],
    ],
  },
  {
    name: 'DE: a club that collects its fees by direct debit',
    text: `Buchungstag;Umsatzart;Verwendungszweck;Betrag
13.10.2026;SEPA-Lastschrifteinzug;Beitrag 1;30,00
14.10.2026;SEPA-Lastschrifteinzug;Beitrag 2;30,00
15.10.2026;Gutschrift Vermieter;Miete;-900,00`,
    due: [
      ['2026-10-13', 3000],
      ['2026-10-14', 3000],
      ['2026-10-15', -90000],
    ],
  },
  {
    name: 'the sales of a shop, which it calls purchases, and their fees',
    text: `type,capture_date,currency_code,amount,detailed_type
SALE,2026-10-13,SEK,100.00,PURCHASE
SALE,2026-10-14,SEK,50.00,PURCHASE
SALE,2026-10-15,SEK,20.00,PURCHASE
FEE,2026-10-15,SEK,-3.20,PURCHASE_FEE`,
    due: [
      ['2026-10-13', 10000],
      ['2026-10-14', 5000],
      ['2026-10-15', 2000],
      ['2026-10-15', -320],
    ],
  },
  {
    name: 'the purchases of Bob and Ron, whose names are no currencies',
    text: `Date,Description,Amount,Purchased by
13/10/2026,Bakery,-4.20,Bob
14/10/2026,Fuel,-40.00,Ron
15/10/2026,Client,1250.00,Bob`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-14', -4000],
      ['2026-10-15', 125000],
    ],
  },
  {
    name: 'US: no headings, a star in every row, and cheques with their number',
    text: `"10/13/2026","-40.00","*","","SHELL OIL 12"
"10/14/2026","1250.00","*","","DEPOSIT"
"10/15/2026","-18.25","*","1044","CHECK 1044"`,
    due: [
      ['2026-10-13', -4000],
      ['2026-10-14', 125000],
      ['2026-10-15', -1825],
    ],
  },
  {
    name: 'US: a budgeting program, with positive amounts beside "debit" and "credit"',
    text: `"Date","Description","Original Description","Amount","Transaction Type","Category","Account Name"
"10/02/2026","Hardware store","HDW 2231","29.99","debit","Shopping","Checking"
"10/05/2026","Transfer in","ACH IN","123.45","credit","Transfer","Checking"`,
    due: [
      ['2026-10-02', -2999],
      ['2026-10-05', 12345],
    ],
  },
  {
    name: 'US: no headings, year first, with a balance',
    text: `2026-10-20,Coffee bar,-5.75,1250.00
2026-10-18,Gas station,-45.00,1255.75
2026-10-15,Grocer,-127.50,1300.75`,
    due: [
      ['2026-10-20', -575],
      ['2026-10-18', -4500],
      ['2026-10-15', -12750],
    ],
  },
  {
    name: 'US: a payment service, with gross, fee and net',
    text: `Date, Time, Name, Type, Status, Currency, Gross, Fee, Net, Shipping and Handling Amount, Balance
"10/4/2026","10:46:49","J. Reed","Payment","Completed","USD","-20.00","0.00","-20.00","","80.00"
"10/6/2026","09:12:01","Harbour Cafe","Payment","Completed","USD","100.00","-3.20","96.80","","176.80"`,
    due: [
      ['2026-10-04', -2000],
      ['2026-10-06', 9680],
    ],
  },
  {
    name: 'GB: a card with positive purchases, of which one is pending',
    text: `\uFEFFDate Processed,Description,Amount,
Pending,STREAMING              LONDON       GBR,£8.99,
02/12/2026,GARAGE                 LEEDS        GBR,£37.80,
05/12/2026,PAYMENT RECEIVED - THANK YOU,+£500.00,`,
    due: [
      ['2026-12-02', -3780],
      ['2026-12-05', 50000],
    ],
    person: { dateOrder: 'dmy', flipSign: true },
  },
  {
    name: 'DE: the bank code and the account on every row',
    text: `Buchungstag;Wertstellung;Umsatzart;Buchungstext;Betrag;Währung;Auftraggeberkonto;Bankleitzahl Auftraggeberkonto
02.03.2026;02.03.2026;Lastschrift;"Kartenzahlung Markt 0412";-17,22;EUR;500123400;20030000
04.03.2026;04.03.2026;Gutschrift;"Rechnung 1004";1.250,00;EUR;500123400;20030000`,
    due: [
      ['2026-03-02', -1722],
      ['2026-03-04', 125000],
    ],
  },
  {
    name: 'DE: an app bank, with the foreign amount after its own',
    text: `Datum,Empfänger,Transaktionstyp,Verwendungszweck,Betrag (EUR),Betrag (Fremdwährung),Fremdwährung,Wechselkurs
2026-10-01,Spielwaren,Kartenzahlung,,-59.99,-59.99,EUR,1.0`,
    due: [['2026-10-01', -5999]],
  },
  {
    name: 'DE: "Betrag" and "Saldo", the newest first',
    text: `Datum;Beschreibung;Betrag;Saldo
15.01.2026;Supermarkt;-45,67;1234,56
14.01.2026;Gehalt;2500,00;1280,23`,
    due: [
      ['2026-01-15', -4567],
      ['2026-01-14', 250000],
    ],
  },
  {
    name: 'AT: no headings, with a time within the text',
    text: `18.09.2026;"BAUMARKT  0527  K2   18.09. 17:20";18.09.2026;-33,87;EUR;;
19.09.2026;"MIETE";19.09.2026;-900,00;EUR;;`,
    due: [
      ['2026-09-18', -3387],
      ['2026-09-19', -90000],
    ],
  },
  {
    name: 'BE: a signed amount beside columns for debit and credit',
    text: `Rekeningnummer;Naam;Munt;Afschriftnummer;Datum;Omschrijving;Valuta;Bedrag;Saldo;credit;debet
BE00;Bakkerij;EUR;  02026038;05/02/2026;BIJDRAGE 01-02-2026;05/02/2026;-3,40;219,95;              ;-3,40
BE00;Bakkerij;EUR;  02026039;28/02/2026;STORTING;28/02/2026;50,00;269,95;50,00;`,
    due: [
      ['2026-02-05', -340],
      ['2026-02-28', 5000],
    ],
  },
  {
    name: 'NL: signs on amounts and balances alike',
    text: `"IBAN/BBAN","Munt","Volgnr","Datum","Rentedatum","Bedrag","Saldo na trn","Naam tegenpartij","Omschrijving-1"
"NL00","EUR","000000000000009565","2026-03-01","2026-03-01","-337,49","+5257,28","","RENTE LENING"
"NL00","EUR","000000000000009590","2026-03-14","2026-03-14","+50,00","+5307,28","J. de Vries","Factuur 12"`,
    due: [
      ['2026-03-01', -33749],
      ['2026-03-14', 5000],
    ],
  },
  {
    name: 'LT: "D" and "K" under "D/K"',
    text: `"Account No","","Date","Beneficiary","Details","Amount","Currency","D/K","Record ID"
"LT00","20","2026-10-01","Prekyba","PIRKINYS","15.31","EUR","D","1"
"LT00","20","2026-10-02","J. Petraitis","Saskaita 7","200.00","EUR","K","2"`,
    due: [
      ['2026-10-01', -1531],
      ['2026-10-02', 20000],
    ],
  },
  {
    name: 'HU: a dot behind the day as well',
    text: `Tranzakció dátuma,Partner neve,Tranzakció összege,Tranzakció devizaneme,Egyenleg
2026.04.19.,Piac,-350,HUF,2345.56
2026.04.17.,Vevő,1290,HUF,1055.56`,
    due: [
      ['2026-04-19', -35000],
      ['2026-04-17', 129000],
    ],
  },
  {
    name: 'BR: an OFX file that does not close its list',
    text: `OFXHEADER:100
DATA:OFXSGML
VERSION:102
SECURITY:NONE
ENCODING:USASCII
CHARSET:1252
COMPRESSION:NONE
OLDFILEUID:NONE
NEWFILEUID:NONE
<OFX>
<CREDITCARDMSGSRSV1><CCSTMTTRNRS><TRNUID>1<STATUS><CODE>0<SEVERITY>INFO</STATUS>
<CCSTMTRS><CURDEF>BRL<CCACCTFROM><ACCTID>9</CCACCTFROM>
<BANKTRANLIST><DTSTART>20260224000000[-3:GMT]<DTEND>20260326000000[-3:GMT]
<STMTTRN><TRNTYPE>DEBIT<DTPOSTED>20260323000000[-3:GMT]<TRNAMT>-13.00<FITID>a-1<MEMO><![CDATA[Padaria & café]]></STMTTRN>
<STMTTRN><TRNTYPE>DEBIT<DTPOSTED>20260322000000[-3:GMT]<TRNAMT>-162.90<FITID>a-2<MEMO>Mercado</STMTTRN>
<LEDGERBAL><BALAMT>-175.90<DTASOF>20260325000000[-3:GMT]</LEDGERBAL>
</CCSTMTRS></CCSTMTTRNRS></CREDITCARDMSGSRSV1></OFX>`,
    due: [
      ['2026-03-23', -1300],
      ['2026-03-22', -16290],
    ],
  },
  {
    name: 'a budgeting program, with the whole amount under "Inflow", and one that is no number',
    text: `Date,Payee,Inflow
2026-10-13,Bakery,-4.20
2026-10-13,Taxi,-6.00
2026-10-14,Client,250.00
2026-10-15,Unknown,12345678901234567890`,
    due: [
      ['2026-10-13', -420],
      ['2026-10-13', -600],
      ['2026-10-14', 25000],
    ],
  },
  {
    name: 'what a processor kept, under a heading in no list, as the balance tells',
    text: `Date,Customer,Gross,Processing costs,Balance after
10/05/2026,Ann Reed,100.00,2.90,1097.10
10/06/2026,Ben Cole,50.00,0.00,1147.10
10/07/2026,Cy Dunn,80.00,2.32,1224.78
10/08/2026,Paper,-20.00,0.00,1204.78`,
    due: [
      ['2026-10-05', 9710],
      ['2026-10-06', 5000],
      ['2026-10-07', 7768],
      ['2026-10-08', -2000],
    ],
  },
  {
    name: 'a total below the rows, with a day of its own',
    text: `Date;Text;Amount
14/10/2026;Bakery;-4,20
13/10/2026;Ann Reed;100,00
31/10/2026;Total;95,80`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 10000],
    ],
  },
  {
    name: 'FR: fuel from a shop called "Total" in the last row',
    text: `Date;Libellé;Montant
14/10/2026;BOULANGERIE;-4,20
13/10/2026;VIREMENT CLIENT A;100,00
12/10/2026;TOTAL;-60,00`,
    due: [
      ['2026-10-14', -420],
      ['2026-10-13', 10000],
      ['2026-10-12', -6000],
    ],
  },
  {
    name: 'US: a payment that is still in process, without any balance',
    text: `Date,Status,Description,Amount
10/31/2026,Processing,HOTEL,-210.00
10/14/2026,Posted,BOOKSHOP,-23.50
10/10/2026,Posted,ANN REED,300.00`,
    due: [
      ['2026-10-14', -2350],
      ['2026-10-10', 30000],
    ],
  },
  {
    name: 'what a shop had asked for, before what was paid',
    text: `Date,Merchant,Authorised amount,Settled amount
14/10/2026,Fuel station,-100.00,-61.35
13/10/2026,Bookshop,-23.50,-23.50`,
    due: [
      ['2026-10-14', -6135],
      ['2026-10-13', -2350],
    ],
  },
  {
    name: 'a company card, with each purchase before and after tax',
    text: `Date,Supplier,Net amount,VAT,Gross amount
14/10/2026,Paper and pens,-10.00,-2.00,-12.00
13/10/2026,Bookshop,-23.50,0.00,-23.50`,
    due: [
      ['2026-10-14', -1200],
      ['2026-10-13', -2350],
    ],
  },
  {
    name: 'PL: the kind of a payment, the other party and the purpose, of which each row has some',
    text: `Data operacji;Opis operacji;Nadawca / Odbiorca;Tytuł;Kwota
2026-04-01;PRZELEW PRZYCHODZĄCY;ŁUKASZ WÓJCIK;2026/090;250,00
2026-04-02;PRZELEW PRZYCHODZĄCY;MARTA KOWAL;FAKTURA 2026/091;150,00
2026-04-03;WPŁATA WE WPŁATOMACIE;;KRAKÓW 123456;600,00
2026-04-04;OPŁATA ZA PROWADZENIE RACHUNKU;;;-30,00`,
    due: [
      ['2026-04-01', 25000],
      ['2026-04-02', 15000],
      ['2026-04-03', 60000],
      ['2026-04-04', -3000],
    ],
    says: [
      'PRZELEW PRZYCHODZĄCY · ŁUKASZ WÓJCIK · 2026/090',
      'PRZELEW PRZYCHODZĄCY · MARTA KOWAL · FAKTURA 2026/091',
      'WPŁATA WE WPŁATOMACIE · KRAKÓW 123456',
      'OPŁATA ZA PROWADZENIE RACHUNKU',
    ],
  },
  {
    name: 'DE: who paid and who was paid, of whom one is always the holder, beside a kind, a status and numbers',
    text: `Buchungsdatum;Status;Zahlungspflichtige*r;Zahlungsempfänger*in;Verwendungszweck;Umsatztyp;IBAN;Betrag (€);Gläubiger-ID
01.04.26;Gebucht;Tom Hill;Chor e.V.;Beitrag 2026;Eingang;DE12500105170648489890;90,00;
02.04.26;Gebucht;Ann Reed;CHOR E.V.;Beitrag 2026;Eingang;DE12500105170648489891;90,00;
03.04.26;Gebucht;Chor e.V.;Saal GmbH;Miete Saal GmbH;Ausgang;DE12500105170648489892;-300,00;DE98ZZZ09999999999
04.04.26;Gebucht;Chor e.V.;Notenhaus;;Ausgang;DE12500105170648489893;-20,00;`,
    due: [
      ['2026-04-01', 9000],
      ['2026-04-02', 9000],
      ['2026-04-03', -30000],
      ['2026-04-04', -2000],
    ],
    says: ['Beitrag 2026 · Tom Hill', 'Beitrag 2026 · Ann Reed', 'Miete Saal GmbH', 'Notenhaus'],
  },
  {
    name: 'who paid beside what for, which is once a deposit',
    text: `Date,Description1,Description2,Debit Amount,Credit Amount,Balance
08/10/2026,KELLY,CHOIR DUES,,60.00,1060.00
09/10/2026,PIOTR NOWAK,DEPOSIT,,100.00,1160.00
12/10/2026,JAMES MURPHY,4 TICKETS XMAS,,60.00,1220.00
13/10/2026,CITY POWER,GAS HALL,80.00,,1140.00
14/10/2026,GER BURKE,DUES,,60.00,1200.00`,
    due: [
      ['2026-10-08', 6000],
      ['2026-10-09', 10000],
      ['2026-10-12', 6000],
      ['2026-10-13', -8000],
      ['2026-10-14', 6000],
    ],
    says: [
      'KELLY · CHOIR DUES',
      'PIOTR NOWAK · DEPOSIT',
      'JAMES MURPHY · 4 TICKETS XMAS',
      'CITY POWER · GAS HALL',
      'GER BURKE · DUES',
    ],
  },
  {
    name: 'a note among the amounts of a short list',
    text: `Date,Description,Amount
2026-10-13,Grand Pier Ltd,250.00
2026-10-14,Bakery,-4.20
2026-10-15,Refund of the deposit,see note
2026-10-16,Landlord,-900.00`,
    due: [
      ['2026-10-13', 25000],
      ['2026-10-14', -420],
      ['2026-10-16', -90000],
    ],
  },
  {
    name: 'the payer beside the purpose, under headings in no list',
    text: `Milloin;Mistä;Kuka;Paljonko
13.10.2026;Jäsenmaksu;Aino Korhonen;90,00
14.10.2026;Jäsenmaksu;Eero Laine;90,00
15.10.2026;Vuokra lokakuu;Kiinteistö Oy;-300,00`,
    due: [
      ['2026-10-13', 9000],
      ['2026-10-14', 9000],
      ['2026-10-15', -30000],
    ],
    says: ['Aino Korhonen · Jäsenmaksu', 'Eero Laine · Jäsenmaksu', 'Kiinteistö Oy · Vuokra lokakuu'],
  },
  {
    name: 'GB: an app bank whose customers write under "Reference" what they pay for, beside its own numbers',
    text: `Date,ID,Type,Description,Reference,Payer,Amount,Balance,Account
2026-10-13,5f0c7a2e-1b2c-4d5e,TOPUP,Money added from Grand Pier Ltd,Invoice 1004,,250.00,1250.00,Main
2026-10-14,6a1d8b3f-2c3d-4e6f,CARD_PAYMENT,Bakery,,Ann Reed,-4.20,1245.80,Main
2026-10-15,7b2e9c40-3d4e-4f70,TRANSFER,To Landlord Ltd,Rent October,Ann Reed,-900.00,345.80,Main`,
    due: [
      ['2026-10-13', 25000],
      ['2026-10-14', -420],
      ['2026-10-15', -90000],
    ],
    says: [
      'Money added from Grand Pier Ltd · Invoice 1004',
      'Bakery · Ann Reed',
      'To Landlord Ltd · Rent October · Ann Reed',
    ],
  },
]
