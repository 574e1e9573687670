import type { Mention } from '#renderer/platform/composer/draft.ts';
import { toReferenceKitToken } from '#shared/reference-kits/mentions.ts';
import { referenceKitDisplayName } from '#shared/reference-kits/names.ts';
import type { ReferenceKitRecordView } from '#shared/reference-kits/records.ts';

/** Returns the mention of a kit, with its name in the language of the interface. */
export function toKitMention(
  kit: Pick<ReferenceKitRecordView, 'id' | 'name' | 'nameCn' | 'nameDisplay' | 'nameEn'>,
  language: string,
): Mention {
  const label = `@${referenceKitDisplayName(kit, language)}`;
  return { label, token: toReferenceKitToken(kit.id) };
}
