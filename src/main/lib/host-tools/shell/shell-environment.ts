/** These variables configure the application, and some hold secrets. */
const ownVariable = /^(?:NUVIKWORK|DOVRI|DEVIZOVEV|VZX|npm)_/;

const sensitiveName =
  /(?:^|_)(?:TOKEN|SECRET|PASSWORD|PASSWD|PAT|CREDENTIALS?|(?:API|ACCESS|PRIVATE|MODEL)_?KEY|TICKET)(?:_|$)/i;

/** What programs need to run at all, on any system. The names of variables with secrets cannot be known. */
const harmlessVariables = new Set(
  [
    'PATH HOME USER LOGNAME SHELL LANG LANGUAGE LC_ALL LC_CTYPE TZ TERM COLORTERM TMPDIR PYTHONUTF8',
    'DISPLAY WAYLAND_DISPLAY XAUTHORITY XDG_RUNTIME_DIR DBUS_SESSION_BUS_ADDRESS',
    'NODE_EXTRA_CA_CERTS SSL_CERT_DIR SSL_CERT_FILE CURL_CA_BUNDLE REQUESTS_CA_BUNDLE',
    'SYSTEMROOT SYSTEMDRIVE WINDIR COMSPEC PATHEXT PSMODULEPATH OS TEMP TMP NUMBER_OF_PROCESSORS',
    'USERNAME USERPROFILE HOMEDRIVE HOMEPATH APPDATA LOCALAPPDATA ALLUSERSPROFILE PROGRAMDATA',
    'PROGRAMFILES PROGRAMFILES(X86) PROGRAMW6432 COMMONPROGRAMFILES PROCESSOR_ARCHITECTURE',
  ].flatMap((names) => names.split(' ')),
);

/** In the old code page of Windows, its default, Python fails at emoji and at the files of other tools. */
const windowsDefaults = { PYTHONUTF8: '1' };

/** Returns the user's environment without the application's own variables. */
export function buildShellEnvironment(
  environment: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): Record<string, string> {
  const entries = Object.entries(environment).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !ownVariable.test(entry[0]),
  );
  return { ...(platform === 'win32' && windowsDefaults), ...Object.fromEntries(entries) };
}

/** Returns a copy without the variables whose names say that they hold a secret. */
export function stripSensitiveKeys(
  environment: Readonly<Record<string, string>>,
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !sensitiveName.test(name)),
  );
}

/** Returns what the command of somebody else than the owner may know of the owner's environment. */
export function keepHarmlessVariables(
  environment: Readonly<Record<string, string>>,
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => harmlessVariables.has(name.toUpperCase())),
  );
}
