import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import type {
  ReferenceMention,
  ResolvedReference,
} from '#main/lib/agent-engines/profile-runtime/agent-extension.ts';
import { errorName } from '#shared/errors.ts';
import { REFERENCE_KIT_MENTION_KIND } from '#shared/reference-kits/mentions.ts';
import { referenceKitDisplayName, referenceKitNameSchema } from '#shared/reference-kits/records.ts';
import { log } from '../errors.ts';
import type { ReferenceKitRepository } from '../types.ts';
import { namesOf } from '../views.ts';

export const REFERENCE_KIT_MANAGE_TOOL_NAME = 'reference_kit_manage';

/**
 * Returns what the agent reads for a kit that a message mentions: how to read it on demand. Returns undefined if the kit
 * cannot be read, or once the turn is over.
 */
export async function resolveReferenceKitMention(
  { kind, name }: ReferenceMention,
  getRepository: () => Pick<ReferenceKitRepository, 'markUsed' | 'readReference'>,
  isCurrent: () => boolean,
): Promise<ResolvedReference | undefined> {
  const isKit =
    kind === REFERENCE_KIT_MENTION_KIND && referenceKitNameSchema.safeParse(name).success;
  if (!isKit || !isCurrent()) return undefined;
  try {
    const repository = getRepository();
    const { doc } = await repository.readReference(name);
    const label = referenceKitDisplayName(namesOf(doc.frontmatter), currentLanguage.get());
    const content = `Selected reference kit: ${JSON.stringify({ name })}. Read on demand with ${REFERENCE_KIT_MANAGE_TOOL_NAME} (action=read).`;
    if (!isCurrent()) return undefined;
    await markUsed(repository, name, isCurrent);
    return isCurrent() ? { label, content } : undefined;
  } catch (error) {
    log.warn('Reference kit resolution failed', { errorName: errorName(error) });
    return undefined;
  }
}

async function markUsed(
  repository: Pick<ReferenceKitRepository, 'markUsed'>,
  name: string,
  isCurrent: () => boolean,
): Promise<void> {
  const message = 'Reference kit usage update failed';
  try {
    const result = await repository.markUsed(name, { isCurrent });
    if (!result.ok) log.warn(message, { code: result.code });
  } catch (error) {
    log.warn(message, { errorName: errorName(error) });
  }
}
