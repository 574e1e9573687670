const marker = '[REDACTED]';
/** Bounds what is removed when a secret has no visible end. It is longer than any private key. */
const longestSecret = 20_000;

/** Parts of names that hold a secret, in settings, environments, headers, markup and code. */
const secretWords = [
  'passw|pass[-_ ]?(?:code|phrase)|[_-]pass(?![a-z])|pwd|secret|token|cookie|credential|authorization|signature',
  'mnemonic|csrf|xsrf|sessid|jsessionid|connect\\.sid|_ticket|code[-_]?verifier',
  '(?:auth|device|recovery|backup|verification)[-_ ]?codes?|(?:recovery|seed)[-_ ]?phrase',
  '密码|密碼|密钥|金鑰|令牌|權杖|口令|授权码|验证码|驗證碼',
  '(?:aes|api|access|account|app|auth|client|consumer|deploy|encryption|licen[cs]e|master|private|server|service|session|shared|signing)[-_. ]?key',
].join('|');
/** Words that hold a secret only if they are the whole name. */
const secretNames = 'ak|auth|authentication|bearer|jwt|otp|pass|pin|psk|sig|sign|sk|totp';
const secretName = new RegExp(`${secretWords}|^(?:${secretNames})$`, 'i');
/** Names that also stand for a number, such as that of the tokens that a model has used. */
const countedName = /tokens|token[-_]?(?:budget|count|limit|usage)|^pass$/i;
const harmlessValue = /^(?:true|false|null|undefined|none)$/;
const plainNumber = /^-?\d{1,9}(?:\.\d+)?$/;

/** A quote at any level of escaping, since log entries contain JSON in JSON. */
const quote = String.raw`\\{0,7}["'\x60]`;

/** The patterns that a secret follows. The first group is its name. */
const leads = [
  // "name": value, name=value, name: value
  String.raw`((?:${secretWords})[\w$.-]{0,60}|(?<![\w$.-])(?:${secretNames}))(?:${quote})?\]?[ \t]{0,8}(?:=>|:=|[:=：＝]|%3[AD])[ \t]{0,8}`,
  // ["name", "value"], {"name": "…", "value": "…"}, <add key="name" value="…">
  String.raw`${quote}-{0,2}([\w.-]{0,60}(?:${secretWords})[\w.-]{0,60})${quote}[\s,]{1,20}(?:(?:${quote})?value(?:${quote})?[ \t]{0,8}[=:][ \t]{0,8})?(?=${quote})(?!${quote}[\w.$-]{0,60}${quote}\s{0,8}:)`,
  // --name value
  String.raw`(?<=\s)--?([\w.-]{0,40}(?:${secretWords})[\w.-]{0,20}|(?:[\w.-]{0,40}-)?(?:auth|pass))[ \t]{1,8}(?=[^\s-])`,
  // <name>value</name>
  String.raw`<([\w:.-]{0,60}(?:${secretWords})[\w:.-]{0,60})(?:\s[^<>]{0,200})?>(?=[^<\s])`,
].map((lead) => new RegExp(lead, 'gi'));
const headerName = /authorization|cookie/i;

const privateKeyName = String.raw`[A-Z\d ]{0,40}PRIVATE KEY(?: BLOCK)?-----`;
const privateKey = new RegExp(
  String.raw`-----BEGIN ${privateKeyName}(?:[\s\S]{0,${longestSecret}}?-----END ${privateKeyName}|[\s\S]{0,${longestSecret}})`,
  'g',
);
const privateKeyEnd = new RegExp(`-----END ${privateKeyName}`, 'g');
const encodedLines = /$(?<=((?:(?:^|\n|\\n)[\w+/=]{1,80}\r?)+(?:\n|\\n)))/;

/** The secrets that follow their first group. */
const trailingSecrets = [
  // A password may contain "@" and "/". A port and a path may look like one.
  /(:\/\/)(?:[^\s/@:"'<>]{0,200}:(?!\d{1,5}\/)[^\s"'<>]{0,300}|[^\s/@"'<>]{1,200})@/g,
  /([?&#;](?:assertion|code|code_verifier|jsessionid|key|nonce|samlresponse|scode|session|sid|state|ticket)=)[^\s&#"'<>\\]+/gi,
  /(\/(?:services|webhooks?|hook|incomingwebhook|workflows)\/)[\w@/.-]{16,}/gi,
  /(\s(?:-u|--user)[\s=]{0,8}["']?)[^\s:"']{1,200}:[^\s"']+/g,
  /(\b(?:mysql|mariadb|sshpass|(?:docker|podman|registry) login)[^\n|;&]{0,200}?\s-p\s?)[^\s"']+/g,
  // set -x NAME value
  new RegExp(
    String.raw`(\b(?:setx|set\s+-\w{1,3})\s+\w{0,40}(?:${secretWords})\w{0,20}\s+["']?)[^\s"']+`,
    'gi',
  ),
  // A property list
  new RegExp(
    String.raw`(<key>[^<>]{0,60}(?:${secretWords})[^<>]{0,60}</key>(?:\s|\\{1,7}n){0,20}<string>)[^<]+`,
    'gi',
  ),
  // host:port:database:user:password
  /((?<![^\s"'\\])(?:[\w-]{1,60}\.[\w.-]{1,200}|n?localhost|\*):(?:\d{2,5}|\*):[^\s:]{1,100}:[^\s:]{1,100}:)[^\s"'\\]+/g,
  /(\blogin\s+\S{1,200}\s+password\s+)\S+/gi,
  /((?:password|passphrase|secret|token|密码|口令)\s{0,8}(?:is|was|是|为)\s{0,8})["'`]?(?=[^\s\d]{0,100}\d)[^\s,，。]{4,}/gi,
  // Most schemes are also common words.
  /(\b(?:Bearer\s+(?=[\w.~+/=-]{8})|(?:Basic|Digest|Negotiate|Signature)\s+(?=[\w.~+/=-]{16})))[\w.~+/=-]+/gi,
];

/** Tokens that their issuer made recognisable. */
const knownToken = new RegExp(
  [
    String.raw`eyJ[\w-]{8,}(?:\.[\w-]*){0,4}`,
    String.raw`(?:AKIA|ASIA|ABIA|ACCA|LTAI|AKID|AKLT|AKTP)[A-Za-z\d]{12,}`,
    String.raw`(?:sk|pk|rk)[-_][\w-]{12,}`,
    String.raw`(?:gh[pousr]|github_pat|glpat|gldt|glrt|hf|npm|pypi|shp(?:at|ca|pa|ss)|whsec|do[opr]_v1|figd|ntn|lin_api|xox[a-z]|xapp|sq0[a-z]{3}|PMAK|dp\.[a-z]{2}|hv[sbr]|rubygems|GOCSPX|AT[AC]TT|ATBB|dckr_pat|nvapi|gsk|r8|pplx|xai|sntrys|sbp|tskey)[-_.][\w.-]{16,}`,
    String.raw`AIza[\w-]{30,}`,
    String.raw`ya29\.[\w.-]{16,}`,
    String.raw`1//0[\w-]{20,}`,
    String.raw`SG\.[\w-]{16,}\.[\w-]{16,}`,
    String.raw`(?:AC|SK)[a-f\d]{32}\b`,
    String.raw`(?:bot)?\d{8,10}:AA[\w-]{30,}`,
    String.raw`[MNO][\w-]{23,27}\.[\w-]{6}\.[\w-]{27,}`,
    String.raw`AGE-SECRET-KEY-1[A-Z\d]{20,}`,
  ]
    .map((token) => String.raw`\b${token}`)
    // The hash of a password
    .concat(String.raw`\$(?:2[aby]|5|6|apr1|argon2id?|y)\$[\w./$=,+-]{20,}`)
    .join('|'),
  'g',
);

/**
 * Removes secrets from log lines and other free text that may leave the computer. The rest of a line stays readable.
 * Pass whole texts rather than lines, since private keys and settings span lines.
 */
export function redactDiagnosticText(text: string): string {
  let result = redactCutKeys(text.replace(privateKey, marker));
  for (const lead of leads) result = redactValues(result, lead);
  for (const secret of trailingSecrets) result = result.replace(secret, `$1${marker}`);
  return redactKnownTokens(result);
}

/** Removes only the tokens that are recognisable without their surroundings. */
export function redactKnownTokens(text: string, replacement = marker): string {
  return text.replace(knownToken, replacement);
}

/** Removes private keys whose beginning was cut off with the start of a log. */
function redactCutKeys(text: string): string {
  let result = '';
  let position = 0;
  for (const { 0: end, index } of text.matchAll(privateKeyEnd)) {
    const before = text.slice(Math.max(position, index - longestSecret), index);
    const lines = encodedLines.exec(before)?.[1];
    if (lines === undefined) continue;
    result += text.slice(position, index - lines.length) + marker;
    position = index + end.length;
  }
  return result + text.slice(position);
}

function redactValues(text: string, lead: RegExp): string {
  let result = '';
  let position = 0;
  let lineEnd = -1;
  lead.lastIndex = 0;
  for (let match = lead.exec(text); match; match = lead.exec(text)) {
    const start = lead.lastIndex;
    if (lineEnd < start) lineEnd = indexOrEnd(text, '\n', start);
    const end = valueEnd(text, start, lineEnd, match);
    const value = text.slice(start, end);
    const isCount = countedName.test(match[1]!) && plainNumber.test(value);
    const isDirectory = /^pwd$/i.test(match[1]!) && /^\/[\w.-]+\//.test(value);
    const isHarmless = isCount || isDirectory || harmlessValue.test(value) || value === marker;
    if (end === start || isHarmless) continue;
    const mark = openingQuote.exec(value)?.[0] ?? '';
    result += text.slice(position, start) + mark + marker + mark;
    position = end;
    lead.lastIndex = end;
  }
  return result + text.slice(position);
}

const openingQuote = new RegExp(String.raw`^(?:"""|'''|${quote})`);
const yamlList = /(?:(?:\r?\n|\\{1,7}n)[ \t]*- (?:(?!\\{1,7}n)[^"\n])*)+/y;
const yamlBlock = /^[|>][-+\d]{0,2}[ \t]{0,8}\r?(?:\n|$)/;
const stringEnd = /\\{0,7}["'`]\s*[,}\]]/;
/** What precedes the name of a variable in a file of an environment. */
const variableStart = /(?:^|\n|\\n|["'])(?:[^\S\n]*(?:export|set)\s+)?\w*$/;
const valueDelimiter = /[\s&,;<>)}\]]|["'`](?!\w)/;
const nextField = /["'`]?[,;}\]]\s*["'`]?[\w-]+["'`]?\s*[:=]|\s[A-Z_][A-Z\d_]*=/;

/** Returns where a value ends: behind its quote or bracket, at the next delimiter or with the line. */
function valueEnd(text: string, start: number, lineEnd: number, lead: RegExpExecArray): number {
  yamlList.lastIndex = start;
  if (lead[0].endsWith(':') && yamlList.test(text)) return yamlList.lastIndex;
  const head = text.slice(start, start + 16);
  const mark = openingQuote.exec(head)?.[0];
  if (mark !== undefined) {
    // Only a text between three quotes spans lines.
    const isBlock = mark === '"""' || mark === "'''";
    const limit = isBlock ? Math.min(start + longestSecret, text.length) : lineEnd;
    return quotedEnd(text, start + mark.length, mark, limit);
  }
  if (head.startsWith('{') || head.startsWith('[')) return bracketEnd(text, start);
  if (yamlBlock.test(head)) return blockEnd(text, lineEnd);
  const line = text.slice(start, lineEnd);
  if (lead[0].startsWith('<')) return start + untilMatch(line, /</);
  if (headerName.test(lead[1]!)) return start + untilMatch(line, stringEnd);
  // Values contain spaces in prose and YAML, which have one after the separator, and in files of an environment.
  const before = text.slice(Math.max(lead.index - 80, 0), lead.index);
  const hasSpaces =
    !lead[0].startsWith('-') &&
    (/\s$/.test(lead[0]) || (lead[0].endsWith('=') && variableStart.test(before)));
  return start + untilMatch(line, hasSpaces ? nextField : valueDelimiter);
}

function indexOrEnd(text: string, part: string, start: number): number {
  const index = text.indexOf(part, start);
  return index === -1 ? text.length : index;
}

function untilMatch(line: string, end: RegExp): number {
  return end.exec(line)?.index ?? line.length;
}

function quotedEnd(text: string, start: number, mark: string, limit: number): number {
  let end = text.indexOf(mark, start);
  // The same quote behind more backslashes belongs to the value.
  while (end !== -1 && text[end - 1] === '\\') end = text.indexOf(mark, end + 1);
  return end === -1 || end > limit ? limit : end + mark.length;
}

function bracketEnd(text: string, start: number): number {
  const limit = Math.min(text.length, start + longestSecret);
  let level = 0;
  let mark = '';
  for (let index = start; index < limit; index += 1) {
    const character = text[index]!;
    if (character === '\\') index += 1;
    else if (mark) mark = character === mark ? '' : mark;
    else if (character === '"' || character === "'") mark = character;
    else if (character === '{' || character === '[') level += 1;
    else if (character === '}' || character === ']') level -= 1;
    if (level === 0) return index + 1;
  }
  return limit;
}

/** A YAML block ends before the first line that is not indented. */
function blockEnd(text: string, lineEnd: number): number {
  const block = /(?:\n(?:[ \t][^\n]*|(?=\r?\n)))*/y;
  block.lastIndex = lineEnd;
  block.test(text);
  return Math.max(block.lastIndex, lineEnd);
}

const environmentName = /^(?:env|environ|environment|environment_?variables)$/i;
const headersName = /headers$/i;
const plainHeader =
  /^(?:accept|accept-.*|cache-control|connection|content-(?:encoding|length|type)|date|host|server|user-agent|vary|x-request-id)$/i;

/**
 * Returns a copy of a JSON value without secrets. Names stay, so that a reader sees what was set. All values of an
 * environment and of unusual headers are removed, since their names say nothing about what they hold.
 */
export function redactDiagnosticJson(value: unknown): unknown {
  if (typeof value === 'string') return redactDiagnosticText(value);
  if (Array.isArray(value)) return redactList(value);
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Date) return value.toJSON();
  const entries = Object.entries(value);
  const label = entries.find(([name]) => /^(?:key|name)$/i.test(name))?.[1];
  const isNamedSecret = typeof label === 'string' && secretName.test(label);
  return Object.fromEntries(
    entries.map(([name, item]) => [
      redactKnownTokens(name),
      isNamedSecret && /^value$/i.test(name) ? marker : redactEntry(name, item),
    ]),
  );
}

function redactEntry(name: string, value: unknown): unknown {
  if (value === null || typeof value === 'boolean' || value === '') return value;
  if (secretName.test(name)) {
    return typeof value === 'number' && countedName.test(name) ? value : marker;
  }
  const isEnvironment = environmentName.test(name);
  if (typeof value !== 'object' || Array.isArray(value)) return redactDiagnosticJson(value);
  if (!isEnvironment && !headersName.test(name)) return redactDiagnosticJson(value);
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      !isEnvironment && plainHeader.test(key) ? redactDiagnosticJson(item) : marker,
    ]),
  );
}

/** Raw headers and command lines are lists in which a value follows its name. */
function redactList(list: readonly unknown[]): unknown[] {
  return list.map((item, index) => {
    const previous = list[index - 1];
    const isValue =
      typeof item === 'string' &&
      typeof previous === 'string' &&
      /^[\w-]{1,60}$/.test(previous) &&
      secretName.test(previous.replace(/^-+/, ''));
    return isValue ? marker : redactDiagnosticJson(item);
  });
}
