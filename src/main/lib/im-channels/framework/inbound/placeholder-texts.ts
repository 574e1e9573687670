import { SUPPORTED_APPLICATION_LANGUAGES } from '#shared/locale/languages.ts';
import { translate } from '#shared/locale/translate.ts';

/** Matches what platforms and earlier versions write in place of a file, such as "[File: report.pdf]". */
const legacyPlaceholder = /^\[(?:file|video|文件|视频)(?:[:：][^\]]*)?\]$/i;

/** Returns whether the text only stands in place of a file or a video. */
export function isFilePlaceholderText(text: string): boolean {
  const trimmed = text.trim();
  if (legacyPlaceholder.test(trimmed)) return true;
  return SUPPORTED_APPLICATION_LANGUAGES.some((language) => {
    const [named] = translate(language, 'channels.inbound.file', { name: '\0' }).split('\0');
    return (
      trimmed.startsWith(named!) ||
      trimmed === translate(language, 'channels.inbound.video') ||
      trimmed === translate(language, 'channels.inbound.bareFile') ||
      trimmed === translate(language, 'channels.inbound.bareVideo')
    );
  });
}
