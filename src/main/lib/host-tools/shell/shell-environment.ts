/** By these the application itself is set up and controlled, and some are secrets. */
const ownVariable = /^(?:NUVIKWORK|DOVRI|DEVIZOVEV|VZX|npm)_/;

/** The user's environment as the agent's commands find it. */
export function buildShellEnvironment(
  environment: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const entries = Object.entries(environment).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !ownVariable.test(entry[0]),
  );
  return Object.fromEntries(entries);
}
