import { redactKnownTokens } from '#main/lib/diagnostics/redaction.ts';
import { isRecord } from '#shared/json.ts';

const marker = '[redacted]';
const unreadableUrl = '[URL]';
const omittedPath = '[路径已省略]';

const sensitiveNames = new RegExp(
  `^(?:${[
    'auth|authentication|(?:proxy)?authorization|(?:set)?cookie',
    'body|content|description|feedback(?:body|content)?|screenshots?',
    '(?:jupa)?objectkey|jupakey|accesskey(?:id|secret)?|secret(?:key)?|x?apikey|key',
    '(?:access|refresh|id|auth|security)?token|(?:pg)?password|policy|signature',
    'xjupa(?:securitytoken|signature)|xamz(?:credential|signature|securitytoken)',
  ].join('|')})$`,
);
const field =
  /(?:"((?:[^"\\]|\\[\s\S]){1,128})"|'((?:[^'\\]|\\[\s\S]){1,128})'|([a-z][\w-]{0,127}))\s*[:=]\s*/gi;
const closers: Readonly<Record<string, string>> = { '{': '}', '[': ']' };

/** Replaces every named value that could hold a credential or the user's own words, together with its name. */
export function redactSensitiveFields(text: string): string {
  const scan = new RegExp(field);
  let result = '';
  let position = 0;
  for (let match = scan.exec(text); match; match = scan.exec(text)) {
    const name = fieldName(match).replaceAll(/[-_]/g, '').toLowerCase();
    if (!sensitiveNames.test(name)) continue;
    result += text.slice(position, match.index) + marker;
    position = sensitiveValueEnd(text, scan.lastIndex);
    scan.lastIndex = position;
  }
  return result + text.slice(position);
}

function fieldName([, double, single, bare = '']: RegExpExecArray): string {
  if (single !== undefined) {
    return single
      .replaceAll(/\\u([\da-f]{4})/gi, (_, hex: string) => String.fromCharCode(parseInt(hex, 16)))
      .replaceAll(/\\([\s\S])/g, '$1');
  }
  if (double === undefined) return bare;
  try {
    return String(JSON.parse(`"${double}"`));
  } catch {
    return '';
  }
}

/** Returns the index after the value that begins at `start`. A value without a visible end takes the rest of the text. */
export function sensitiveValueEnd(text: string, start: number): number {
  const first = text[start] ?? '';
  if (first === '"' || first === "'") return quotedEnd(text, start);
  if (!(first in closers)) return text.length;
  const expected: string[] = [];
  for (let index = start; index < text.length; index += 1) {
    const character = text[index]!;
    if (character === '"' || character === "'") index = quotedEnd(text, index) - 1;
    else if (character in closers) expected.push(closers[character]!);
    else if (character === '}' || character === ']') {
      if (expected.pop() !== character) return text.length;
      if (expected.length === 0) return index + 1;
    }
  }
  return text.length;
}

function quotedEnd(text: string, start: number): number {
  for (let index = start + 1; index < text.length; index += 1) {
    if (text[index] === '\\') index += 1;
    else if (text[index] === text[start]) return index + 1;
  }
  return text.length;
}

const privateKey =
  /-----BEGIN [^\n-]{0,60}PRIVATE KEY[^\n-]{0,20}-----[\s\S]*?(?:-----END [^\n-]{0,60}PRIVATE KEY[^\n-]{0,20}-----|$)/gi;
const url = /(?:\b[a-z][a-z\d+.-]{0,30}:\/\/|\b(?:file|data):)[^\s<>"']*/gi;
const webToken = /\beyJ[\w-]+(?:\.[\w-]*)*/g;
/** `curl` takes a name and a password like this. */
const userOption = /(\s(?:-u|--user)[\s=]*)[^\s:=][^\s:]*:\S+/g;
const accessKeyId = /\b(?:AKIA|ASIA|LTAI|AKID|AKLT|AKTP)[A-Za-z\d]{12,}\b/g;
const windowsPath = /(?:(?<![a-z\d])[a-z]:[\\/]|\\\\)[^\s"'`<>]*/gi;
/** The addresses that are left are safe, and their slashes begin no path. */
const posixPath = /(^|[\s="'`(]|:(?!\/\/))\/[^\s"'`<>]*/g;
const opaqueRun = /[\w+/=-]{128,}/g;

/** Returns a text that may stand in feedback: without credentials, local paths and long opaque tokens. */
export function sanitizeFeedbackDiagnosticText(text: string, maxBytes = Infinity): string {
  const plain = cutToBytes(text, maxBytes)
    .replaceAll(privateKey, marker)
    .replaceAll(url, (address) => toSafeUrl(address) ?? marker);
  return redactKnownTokens(
    redactSensitiveFields(plain)
      .replaceAll(/\bBearer\s+[^\s,;]+/gi, marker)
      .replaceAll(userOption, `$1${marker}`)
      .replaceAll(webToken, marker)
      .replaceAll(accessKeyId, marker)
      .replaceAll(windowsPath, marker)
      .replaceAll(posixPath, `$1${marker}`)
      .replaceAll(opaqueRun, marker),
    marker,
  );
}

const webProtocol = /^(?:https?|wss?|ftp|socks5h?):$/;

/** Whoever knows the path of a webhook may use it. Its secret is long and has capitals or digits. */
const secretSegment = /(?<=\/)(?=[^/]*[A-Z\d])[^/]{16,}/g;

/** Returns the address without credentials, query and fragment, or undefined if it is no web address. */
export function toSafeUrl(address: string): string | undefined {
  const parsed = URL.parse(address);
  if (!parsed || !webProtocol.test(parsed.protocol)) return undefined;
  return `${parsed.protocol}//${parsed.host}${parsed.pathname.replaceAll(secretSegment, marker)}`;
}

function cutToBytes(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  const bytes = Buffer.from(text);
  let end = maxBytes;
  // Steps back to the first byte of a character.
  while (end > 0 && (bytes[end]! & 0xc0) === 0x80) end -= 1;
  return bytes.toString('utf8', 0, end);
}

const droppedName = /^(?:auth|authentication|(?:proxy)?authorization)$/i;
const droppedPart =
  /token|cookie|password|secret|signature|policy|credential|body|content|description|feedback|screenshot|accountScope|recent|history|dnsCache|regionCache|(?:object|access|api).?key|private.?path/i;
const materialUrl = /\b(?:https?|wss?|socks5h?|ftp):\/\/[^\s"<>']*/gi;
const quotedPath = /(["'`])(?:[a-z]:[\\/]|\\\\|\/)[\s\S]*?\1/gi;

/** Returns a copy of structured material for feedback, without sensitive fields. Of web addresses, the origin is kept. */
export function sanitizeFeedbackDiagnosticMaterial(value: unknown): unknown {
  if (typeof value === 'string') return sanitizeMaterialText(value);
  if (Array.isArray(value)) return value.map(sanitizeFeedbackDiagnosticMaterial);
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(
    ([name]) => !droppedName.test(name.replaceAll(/[-_]/g, '')) && !droppedPart.test(name),
  );
  return Object.fromEntries(
    kept.map(([name, item]) => [name, sanitizeFeedbackDiagnosticMaterial(item)]),
  );
}

function sanitizeMaterialText(text: string): string {
  const origins: string[] = [];
  const plain = text
    .replaceAll(materialUrl, (address) => {
      const parsed = URL.parse(address);
      if (!parsed) return unreadableUrl;
      return `⟪URL${origins.push(`${parsed.protocol}//${parsed.host}/`) - 1}⟫`;
    })
    .replaceAll(quotedPath, omittedPath);
  return sanitizeFeedbackDiagnosticText(plain).replaceAll(
    /⟪URL(\d+)⟫/g,
    (_, number: string) => origins[Number(number)] ?? unreadableUrl,
  );
}
