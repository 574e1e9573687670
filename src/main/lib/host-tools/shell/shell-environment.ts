/** These variables configure the application, and some hold secrets. */
const ownVariable = /^(?:NUVIKWORK|DOVRI|DEVIZOVEV|VZX|npm)_/;

/** Returns the user's environment without the application's own variables. */
export function buildShellEnvironment(
  environment: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const entries = Object.entries(environment).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !ownVariable.test(entry[0]),
  );
  return Object.fromEntries(entries);
}
