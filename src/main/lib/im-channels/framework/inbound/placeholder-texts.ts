import { SUPPORTED_APPLICATION_LANGUAGES } from '#shared/locale/languages.ts';
import { translate } from '#shared/locale/translate.ts';

/** Matches what platforms and earlier versions write in place of a file, such as "[File: report.pdf]". */
const legacyPlaceholder = /^\[(?:file|video|文件|视频)(?:[:：].*)?\]$/i;

/** Returns whether the text only stands in place of files or videos, one on each line. */
export function isFilePlaceholderText(text: string): boolean {
  return text
    .trim()
    .split('\n')
    .every((line) => isPlaceholder(line.trim()));
}

function isPlaceholder(line: string): boolean {
  if (!isOneBracket(line)) return false;
  if (legacyPlaceholder.test(line)) return true;
  return SUPPORTED_APPLICATION_LANGUAGES.some((language) => {
    const [named] = translate(language, 'channels.inbound.file', { name: '\0' }).split('\0');
    return (
      line.startsWith(named!) ||
      line === translate(language, 'channels.inbound.video') ||
      line === translate(language, 'channels.inbound.bareFile') ||
      line === translate(language, 'channels.inbound.bareVideo')
    );
  });
}

/** Returns whether the first bracket closes at the end. The name of a file can hold further brackets. */
function isOneBracket(line: string): boolean {
  let level = 0;
  for (let index = 0; index < line.length; index++) {
    if (line[index] === '[') level += 1;
    else if (line[index] === ']') level -= 1;
    if (level === 0) return index > 0 && index === line.length - 1;
  }
  return false;
}
