import { surrogatePattern } from '#shared/security/sensitive-checks.ts';

const inertText = /^\w[\w.+/=:@%,-]*$/;
/** Matches a command up to an open single quote, unless some other syntax makes the quoting uncertain. */
const upToOpenQuote = /^(?:[^'"#`\\$<]|\$\w|'[^']*'|"(?:[^"`\\$]|\$\w)*")*'[^']*$/;

/**
 * Throws if a secret would change what a command does. The command was approved with its placeholders, and a
 * "secret" may come from a file that an attacker wrote.
 */
export function assertInertSecrets(command: string, restore: (token: string) => string): void {
  for (const { 0: token, index } of command.matchAll(surrogatePattern)) {
    const secret = restore(token);
    if (inertText.test(secret)) continue;
    if (!secret.includes("'") && upToOpenQuote.test(command.slice(0, index))) continue;
    throw new Error(
      'This secret contains shell syntax. Put its placeholder in single quotes in a simple command, or write ' +
        'it to a file with the Write tool.',
    );
  }
}
