import { t } from '#main/lib/desktop/language.ts';
import type { TextKey } from '#shared/locale/translate.ts';

const texts: [RegExp, TextKey][] = [
  [
    /^(SKILL_TARGET_EXISTS|SKILL_RUNTIME_NAME_CONFLICT|Skill folder already exists)/,
    'extensions.refused.nameTaken',
  ],
  [/^SKILL_DIR_IN_USE/, 'extensions.refused.inUse'],
  [/^(SKILL_INSTALL_SOURCE_CHANGED|SKILL_PREVIEW_)/, 'extensions.refused.marketChanged'],
  [
    /^(SKILL_PACKAGE_INVALID|SKILL_MD_|ARCHIVE_REFUSED|Resource bundle)/,
    'extensions.refused.invalid',
  ],
  [/^DOWNLOAD_DIGEST_MISMATCH/, 'extensions.refused.integrity'],
  [/^(SHARE_SIZE_EXCEEDED|BODY_TOO_LARGE)/, 'extensions.refused.tooLarge'],
  [/^SKILL_SHARE_/, 'extensions.refused.link'],
  [/^(SKILL_MARKET_NOT_FOUND|Download failed: 404)/, 'extensions.refused.notOffered'],
  [
    /^(DOWNLOAD_CONNECTION_LOST|Download failed|fetch failed|GET \S+ took longer|POST \S+ took longer)/,
    'extensions.refused.unavailable',
  ],
];

/** Returns what the user reads about a failed operation on skills. An unknown failure keeps its own message. */
export function formatSkillOperationError(message: string): string {
  const [, key] = texts.find(([pattern]) => pattern.test(message)) ?? [];
  return key ? t(key) : message;
}
