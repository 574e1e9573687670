import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';

const redacted = '[redacted]';
const sensitiveKey =
  /(?:api[-_]?key|access[-_]?key|auth|bearer|cookie|credential|passphrase|passw(?:or)?d|private[-_]?key|secret|session|signature|token)/i;
const option = /^--?[a-z]/i;
const optionWithoutValue = /^(?:--?|\/)[a-z][\w-]*$/i;
const header = /(?:authorization|cookie)\s*[:=]/i;
const assignment = /^(["']?[^\s:=]+)([:=])(?!\/\/)(.*)$/s;

interface SplitOptions {
  /** Set for the process lists of POSIX systems, which omit the quotes around arguments. Quotes count only in JSON. */
  isUnquoted?: boolean;
}

/** Splits a command line at white space outside quotes and JSON. The tokens keep their quotes. */
export function splitCommand(line: string, { isUnquoted = false }: SplitOptions = {}): string[] {
  const tokens: string[] = [];
  let token = '';
  let quote = '';
  let level = 0;
  let isEscaped = false;
  const opensQuote = (character: string): boolean =>
    isUnquoted ? level > 0 && character === '"' : character === '"' || character === "'";
  for (const character of line) {
    const isSpace = /\s/.test(character);
    if (token === '') {
      if (isSpace) continue;
      level = '{['.includes(character) ? 1 : 0;
      quote = opensQuote(character) ? character : '';
      token = character;
    } else if (quote) {
      token += character;
      if (isEscaped) isEscaped = false;
      else if (character === '\\') isEscaped = true;
      else if (character === quote) quote = '';
    } else if (isSpace && level === 0) {
      tokens.push(token);
      token = '';
    } else {
      token += character;
      if (opensQuote(character)) quote = character;
      else if (level > 0 && '{['.includes(character)) level += 1;
      else if (level > 0 && '}]'.includes(character)) level -= 1;
    }
  }
  if (token) tokens.push(token);
  return tokens;
}

/** Removes what may be secret from a command line, which anybody beside the user may see on the screen. */
export function sanitize(
  line: string,
  maxInput: number,
  maxOutput: number,
  options?: SplitOptions,
): { commandLine: string; truncated: boolean } {
  let redactsNext = false;
  /** False directly after an option that needs a value, so that the value may begin with "-". */
  let isAfterValue = false;
  const sanitizeToken = (token: string): string => {
    if (redactsNext) {
      if (!(isAfterValue && option.test(token))) {
        isAfterValue = true;
        return redacted;
      }
      redactsNext = false;
    }
    if (/^["']?[[{]/.test(token)) return redacted;
    if (header.test(token)) {
      redactsNext = isAfterValue = true;
      return redacted;
    }
    const [, name = '', separator] = assignment.exec(token) ?? [];
    if (separator && sensitiveKey.test(name)) {
      redactsNext = isAfterValue = true;
      return `${name}${separator}${redacted}`;
    }
    if (token === '-p' || (optionWithoutValue.test(token) && sensitiveKey.test(token))) {
      redactsNext = true;
      isAfterValue = false;
      return token;
    }
    // An apostrophe as in "Don't" seems to open a quoted part, which can hold further options.
    const words = splitCommand(token, { isUnquoted: true });
    return words.length > 1 ? words.map(sanitizeToken).join(' ') : sanitizeUrls(token);
  };
  const text = splitCommand(line.slice(0, maxInput), options).map(sanitizeToken).join(' ');
  return {
    commandLine: text.slice(0, maxOutput),
    truncated: line.length > maxInput || text.length > maxOutput,
  };
}

function sanitizeUrls(token: string): string {
  return token.replaceAll(/(?<![a-z\d+.-])[a-z\d+.-]+:\/\/[^\s"'<>]+/gi, (url) =>
    URL.canParse(url) ? sanitizeLogUrl(url) : redacted,
  );
}
