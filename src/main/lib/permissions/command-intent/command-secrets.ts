const marker = '[REDACTED]';
const shellValue = String.raw`"(?:[^"\\]|\\.)*"|'[^']*'|[^\s;&|'"]+`;
/** A value with a command substitution is code, which must stay visible. */
const substitution = /\$\(|`/;

const authorization =
  /(\b(?:authorization|x-api-key)\s*[:=]\s*(?:(?:bearer|basic|token)\s+)?)[\w.~+/=-]+/gi;
const assignment = new RegExp(String.raw`((?:^|[\s;&|(])([A-Za-z_]\w*)=)(${shellValue})`, 'g');
const secretName = /token|secret|passw|credential|(?:api|access|private)_?key/i;
const secretOption = new RegExp(
  String.raw`((?:^|\s)--?(?:[a-z]{1,20}-)?(?:token|secret|password|passwd|key|apikey)(?:=|\s+))(${shellValue})`,
  'gi',
);
/** What goes on behind a dot is the name of a website or a file. */
const secretKeyToken = /(?<![\w-])(?:sk-|gh[pousr]_|xox[abp]-)[\w-]{12,}(?![\w-]|\.\w)/g;
const accessKeyToken = /\b(?:AKIA|ASIA|LTAI)[A-Za-z0-9]{12,}(?![\w-]|\.\w)/g;

/** Replaces the secrets in a command for a record. Whoever decides on the command must see all that it does. */
export function redactCommandSecrets(command: string): string {
  const redacted = command
    .replaceAll(authorization, `$1${marker}`)
    .replaceAll(assignment, (match, lead: string, name: string, value: string) =>
      secretName.test(name) ? lead + redactValue(value) : match,
    )
    .replaceAll(secretOption, (_match, lead: string, value: string) => lead + redactValue(value));
  return redactKnownTokens(redacted);
}

/** Replaces only tokens of a known form, which cannot hide a part of a command. */
export function redactKnownTokens(text: string): string {
  return text.replaceAll(secretKeyToken, marker).replaceAll(accessKeyToken, marker);
}

function redactValue(value: string): string {
  if (!value.startsWith("'") && substitution.test(value)) return value;
  const quote = /^['"]/.exec(value)?.[0] ?? '';
  return quote + marker + quote;
}
