/**
 * The C# source of Windows' dialog for folders and files, which PowerShell compiles. PowerShell's own dialogs are
 * older: for a new folder they return the name that it had before the person renamed it.
 */
export const WINDOWS_DIALOG = `
using System;
using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Text;

public static class Chooser {
  /** Writes the chosen paths, one on each line; nothing when the person cancels. */
  public static void Ask(int windowOf, string title, string button, string kind, string patterns) {
    var dialog = (IFileOpenDialog)new FileOpenDialog();
    var options = Options.KeepWorkingFolder | Options.OnDisk | Options.Existing;
    if (string.IsNullOrEmpty(patterns)) {
      dialog.SetOptions(options | Options.Folders);
      dialog.SetOkButtonLabel(button);
    } else {
      dialog.SetOptions(options | Options.Several);
      dialog.SetFileTypes(2, new[] {
        new FileType { Name = kind, Patterns = patterns },
        new FileType { Name = "All files", Patterns = "*.*" }
      });
    }
    dialog.SetTitle(title);

    var outcome = dialog.Show(Process.GetProcessById(windowOf).MainWindowHandle);
    if (outcome == Cancelled) return;
    Marshal.ThrowExceptionForHR(outcome);
    IShellItemArray chosen;
    dialog.GetResults(out chosen);
    int count;
    chosen.GetCount(out count);
    var output = Console.OpenStandardOutput();
    for (var at = 0; at < count; at++) {
      IShellItem item;
      chosen.GetItemAt(at, out item);
      string path;
      item.GetDisplayName(PathOnDisk, out path);
      var line = Encoding.UTF8.GetBytes(path + "\\n");
      output.Write(line, 0, line.Length);
    }
  }

  const int Cancelled = unchecked((int)0x800704C7);
  const int PathOnDisk = unchecked((int)0x80058000);

  [Flags] enum Options { KeepWorkingFolder = 0x8, Folders = 0x20, OnDisk = 0x40, Several = 0x200, Existing = 0x1800 }

  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
  struct FileType { public string Name; public string Patterns; }

  [ComImport, Guid("DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7")]
  class FileOpenDialog {}

  // COM finds methods by their position, so unused ones have to be listed too.
  [ComImport, Guid("D57C7288-D4AD-4768-BE02-9D969532D960"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IFileOpenDialog {
    [PreserveSig] int Show(IntPtr owner);
    void SetFileTypes(int count, [MarshalAs(UnmanagedType.LPArray)] FileType[] types);
    void SetFileTypeIndex(); void GetFileTypeIndex(); void Advise(); void Unadvise();
    void SetOptions(Options options);
    void GetOptions(); void SetDefaultFolder(); void SetFolder(); void GetFolder(); void GetCurrentSelection();
    void SetFileName(); void GetFileName();
    void SetTitle([MarshalAs(UnmanagedType.LPWStr)] string title);
    void SetOkButtonLabel([MarshalAs(UnmanagedType.LPWStr)] string label);
    void SetFileNameLabel(); void GetResult(); void AddPlace(); void SetDefaultExtension(); void Close();
    void SetClientGuid(); void ClearClientData(); void SetFilter();
    void GetResults(out IShellItemArray chosen);
  }

  [ComImport, Guid("B63EA76D-1F85-456F-A19C-48159EFA858B"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItemArray {
    void BindToHandler(); void GetPropertyStore(); void GetPropertyDescriptionList(); void GetAttributes();
    void GetCount(out int count);
    void GetItemAt(int at, out IShellItem item);
  }

  [ComImport, Guid("43826D1E-E718-42EE-BC55-A1E261C37BFE"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IShellItem {
    void BindToHandler(); void GetParent();
    void GetDisplayName(int form, [MarshalAs(UnmanagedType.LPWStr)] out string path);
  }
}`
