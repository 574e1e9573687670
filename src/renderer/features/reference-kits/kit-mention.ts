import type { Mention } from '#renderer/platform/composer/draft.ts';
import { toReferenceKitToken } from '#shared/growth/reference-kit-mentions.ts';
import { referenceKitDisplayName } from '#shared/growth/reference-kit-names.ts';
import type { ReferenceKitRecordView } from '#shared/growth/reference-kits.ts';

/** Returns the mention of a kit, with its name in the language of the interface. */
export function toKitMention(
  kit: Pick<ReferenceKitRecordView, 'id' | 'name' | 'nameCn' | 'nameDisplay' | 'nameEn'>,
  language: string,
): Mention {
  const label = `@${referenceKitDisplayName(kit, language)}`;
  return { label, token: toReferenceKitToken(kit.id) };
}
