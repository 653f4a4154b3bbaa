/** The operations about the people who share the books, and their signing in. */
import { connectedDevices, signIn, signOut, sweepSessions, whoIs } from '../core/access/sessions'
import {
  countUsers,
  createUser,
  disableUser,
  existingUser,
  listUsers,
  setPassword,
  setRole,
  transferOwner,
  userById,
} from '../core/access/users'
import { copyMark } from '../core/closing/accountants-copy'
import type { Books } from '../core/ledger/books'
import { type ById, type Engine, onBooks, rewriting } from './engine'

/** The session that the call is about. Whoever holds it on the window's behalf puts it there. */
interface BySession {
  token?: string | null
}

/** Whether people have to sign in. In an accountant's copy nobody does: there they only stand behind their entries. */
export const isShared = (db: Books): boolean => countUsers(db) > 0 && !copyMark(db)

export const access = {
  /** Whether anybody has to sign in. */
  'users:needed': ({ company }: Engine) => ({ shared: company !== null && isShared(company.db) }),
  'users:signIn': onBooks(signIn),
  'users:signOut': onBooks((db, { token }: BySession) => signOut(db, token)),
  'users:whoAmI': onBooks((db, { token }: BySession) => whoIs(db, token)),

  'users:list': onBooks(listUsers),
  'users:get': onBooks((db, { id }: ById) => userById(db, id)),
  'users:create': onBooks(createUser),
  'users:setRole': rewriting((db, { id }) => ({ role: existingUser(db, id).role }), setRole),
  'users:setPassword': onBooks(setPassword),
  'users:disable': onBooks(disableUser),
  'users:transferOwner': onBooks(transferOwner),
  'users:devices': onBooks((db) => connectedDevices(db)),
  'users:sweep': onBooks((db) => sweepSessions(db)),
}
