/** These variables configure the application, and some hold secrets. */
const ownVariable = /^(?:NUVIKWORK|DOVRI|DEVIZOVEV|VZX|npm)_/;

const sensitiveName =
  /(?:^|_)(?:TOKEN|SECRET|PASSWORD|PASSWD|PAT|CREDENTIALS?|(?:API|ACCESS|PRIVATE|MODEL)_?KEY|TICKET)(?:_|$)/i;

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
