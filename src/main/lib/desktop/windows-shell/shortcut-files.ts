import * as z from 'zod';
import { toPowerShellArguments } from '#main/lib/system/platform/powershell.ts';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';

const shortcutSchema = z.object({
  target: z.string(),
  cwd: z.string(),
  args: z.string(),
  icon: z.string(),
  iconIndex: z.int(),
  description: z.string(),
  appUserModelId: z.string(),
  /** The class id of the COM object that Windows starts when the user clicks a notification. */
  toastActivatorClsid: z.string(),
});

/** The fields of a Windows shortcut, a file with the extension ".lnk". */
export type Shortcut = z.infer<typeof shortcutSchema>;

export interface ShortcutFiles {
  read(file: string): Promise<Shortcut>;
  /** Updates a shortcut, or replaces it by a new one. Returns whether it was written. */
  write(file: string, mode: 'update' | 'replace', fields: Partial<Shortcut>): Promise<boolean>;
  /** Returns the user's desktop, which may be in a synchronised folder, or undefined if Windows has none. */
  findDesktop(): Promise<string | undefined>;
}

/**
 * PowerShell's own shortcut object knows neither the application id nor the activator, and loses characters that are
 * not in the system's code page. So the script talks to the shell's COM interfaces.
 */
const shortcutType = String.raw`
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Runtime.InteropServices.ComTypes;
using System.Text;

[ComImport, Guid("00021401-0000-0000-C000-000000000046")]
class ShellLink {}

[ComImport, InterfaceType(ComInterfaceType.InterfaceIsIUnknown), Guid("000214F9-0000-0000-C000-000000000046")]
interface IShellLinkW {
  void GetPath([Out, MarshalAs(UnmanagedType.LPWStr)] StringBuilder text, int size, IntPtr data, uint flags);
  void GetIDList(out IntPtr list);
  void SetIDList(IntPtr list);
  void GetDescription([Out, MarshalAs(UnmanagedType.LPWStr)] StringBuilder text, int size);
  void SetDescription([MarshalAs(UnmanagedType.LPWStr)] string text);
  void GetWorkingDirectory([Out, MarshalAs(UnmanagedType.LPWStr)] StringBuilder text, int size);
  void SetWorkingDirectory([MarshalAs(UnmanagedType.LPWStr)] string text);
  void GetArguments([Out, MarshalAs(UnmanagedType.LPWStr)] StringBuilder text, int size);
  void SetArguments([MarshalAs(UnmanagedType.LPWStr)] string text);
  void GetHotkey(out short key);
  void SetHotkey(short key);
  void GetShowCmd(out int command);
  void SetShowCmd(int command);
  void GetIconLocation([Out, MarshalAs(UnmanagedType.LPWStr)] StringBuilder text, int size, out int index);
  void SetIconLocation([MarshalAs(UnmanagedType.LPWStr)] string text, int index);
  void SetRelativePath([MarshalAs(UnmanagedType.LPWStr)] string text, uint reserved);
  void Resolve(IntPtr window, uint flags);
  void SetPath([MarshalAs(UnmanagedType.LPWStr)] string text);
}

[StructLayout(LayoutKind.Sequential, Pack = 4)]
struct PropertyKey {
  public Guid Format;
  public uint Id;
}

[StructLayout(LayoutKind.Sequential)]
struct PropertyValue {
  public ushort Type;
  public ushort Reserved1;
  public ushort Reserved2;
  public ushort Reserved3;
  public IntPtr Pointer;
  public IntPtr Reserved4;
}

[ComImport, InterfaceType(ComInterfaceType.InterfaceIsIUnknown), Guid("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99")]
interface IPropertyStore {
  void GetCount(out uint count);
  void GetAt(uint index, out PropertyKey key);
  void GetValue(ref PropertyKey key, out PropertyValue value);
  void SetValue(ref PropertyKey key, ref PropertyValue value);
  void Commit();
}

public class ShortcutFile {
  const ushort TextType = 31, ClassIdType = 72;
  const uint AppIdProperty = 5, ActivatorProperty = 26;
  const int Size = 32768;
  readonly object link = new ShellLink();

  [DllImport("ole32.dll")]
  static extern int PropVariantClear(ref PropertyValue value);

  public void Load(string file, bool canWrite) { ((IPersistFile)link).Load(file, canWrite ? 2 : 0); }
  public void Save(string file) {
    ((IPropertyStore)link).Commit();
    ((IPersistFile)link).Save(file, true);
  }

  public string Target {
    get { var text = new StringBuilder(Size); Shell.GetPath(text, Size, IntPtr.Zero, 4); return text.ToString(); }
    set { Shell.SetPath(value); }
  }
  public string Cwd {
    get { var text = new StringBuilder(Size); Shell.GetWorkingDirectory(text, Size); return text.ToString(); }
    set { Shell.SetWorkingDirectory(value); }
  }
  public string Args {
    get { var text = new StringBuilder(Size); Shell.GetArguments(text, Size); return text.ToString(); }
    set { Shell.SetArguments(value); }
  }
  public string Description {
    get { var text = new StringBuilder(Size); Shell.GetDescription(text, Size); return text.ToString(); }
    set { Shell.SetDescription(value); }
  }
  public string Icon {
    get { int index; var text = new StringBuilder(Size); Shell.GetIconLocation(text, Size, out index); return text.ToString(); }
  }
  public int IconIndex {
    get { int index; Shell.GetIconLocation(new StringBuilder(Size), Size, out index); return index; }
  }
  public void SetIcon(string icon, int index) { Shell.SetIconLocation(icon, index); }

  public string AppUserModelId {
    get { return Read(AppIdProperty); }
    set { Write(AppIdProperty, TextType, Marshal.StringToCoTaskMemUni(value)); }
  }
  public string ToastActivatorClsid {
    get { return Read(ActivatorProperty); }
    set {
      var bytes = new Guid(value).ToByteArray();
      var memory = Marshal.AllocCoTaskMem(bytes.Length);
      Marshal.Copy(bytes, 0, memory, bytes.Length);
      Write(ActivatorProperty, ClassIdType, memory);
    }
  }

  IShellLinkW Shell { get { return (IShellLinkW)link; } }

  static PropertyKey Key(uint id) {
    return new PropertyKey { Format = new Guid("9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3"), Id = id };
  }

  string Read(uint id) {
    var key = Key(id);
    PropertyValue value;
    ((IPropertyStore)link).GetValue(ref key, out value);
    try {
      if (value.Type == TextType) return Marshal.PtrToStringUni(value.Pointer);
      if (value.Type != ClassIdType) return "";
      return ((Guid)Marshal.PtrToStructure(value.Pointer, typeof(Guid))).ToString("B").ToUpperInvariant();
    } finally {
      PropVariantClear(ref value);
    }
  }

  void Write(uint id, ushort type, IntPtr memory) {
    var key = Key(id);
    var value = new PropertyValue { Type = type, Pointer = memory };
    try {
      ((IPropertyStore)link).SetValue(ref key, ref value);
    } finally {
      PropVariantClear(ref value);
    }
  }
}
'@
$shortcut = New-Object ShortcutFile
`;

const utf8Output = '[Console]::OutputEncoding = [Text.Encoding]::UTF8';

const readScript = `${utf8Output}
${shortcutType}
$shortcut.Load($data.file, $false)
@{
  target = $shortcut.Target; cwd = $shortcut.Cwd; args = $shortcut.Args; description = $shortcut.Description
  icon = $shortcut.Icon; iconIndex = $shortcut.IconIndex
  appUserModelId = $shortcut.AppUserModelId; toastActivatorClsid = $shortcut.ToastActivatorClsid
} | ConvertTo-Json -Compress`;

const writeScript = `${shortcutType}
if ($data.mode -eq 'update') { $shortcut.Load($data.file, $true) }
$fields = $data.fields | ConvertFrom-Json
foreach ($name in 'target', 'cwd', 'args', 'description', 'appUserModelId', 'toastActivatorClsid') {
  if ($fields.$name -or ($fields.$name -eq '' -and $name -ne 'toastActivatorClsid')) { $shortcut.$name = $fields.$name }
}
if ($null -ne $fields.icon) { $shortcut.SetIcon($fields.icon, [int]$fields.iconIndex) }
$shortcut.Save($data.file)`;

const desktopScript = `${utf8Output}
[Environment]::GetFolderPath('Desktop')`;

/** Reads and writes shortcuts with PowerShell. */
export function createShortcutFiles(runProgram: RunProgram): ShortcutFiles {
  const run = (script: string, data: Record<string, string> = {}): Promise<string> =>
    readProgramOutput(
      runProgram,
      resolvePowerShellExecutable(),
      toPowerShellArguments(script, data),
    );
  return {
    read: async (file) => shortcutSchema.parse(JSON.parse(await run(readScript, { file }))),
    async write(file, mode, fields) {
      await run(writeScript, { file, mode, fields: JSON.stringify(fields) });
      return true;
    },
    findDesktop: async () => (await run(desktopScript)).trim() || undefined,
  };
}
