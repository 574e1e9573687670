import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorName } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isEcommerceTask } from '#main/lib/industry-editions/ecommerce.ts';
import { onReferenceKitsChanged } from '#main/lib/reference-kits/repositories.ts';
import { describeBrand } from './describe-brand.ts';
import type * as BrandMemories from './brand-memories.ts';

const log = createCategoryLogger('BrandMemory');
const load = (): Promise<typeof BrandMemories> => import('./brand-memories.ts');

/**
 * Tells the agents of the e-commerce edition what is known of the user's brand, and has that follow the reference kits,
 * until disposed.
 */
export function startBrandMemory(): Dispose {
  const { policies } = getChatSessions().extensions;
  const disposals = [policies.register(addBrand), onReferenceKitsChanged(requestRefresh)];
  return () => disposeAll(disposals);
}

function requestRefresh(owner: LocalIdentityScope | undefined): void {
  load()
    .then(({ getBrandMemory }) =>
      getBrandMemory(owner).service.requestRefresh('reference-kit-changed'),
    )
    .catch((error: unknown) => {
      log.warn('Failed to request a refresh', { errorName: errorName(error) });
    });
}

/** The services that have looked for changes which an earlier run of the application has left. */
const reconciled = new WeakSet<object>();

async function addBrand(
  policy: TurnPolicy,
  { chatId, subChatId }: Pick<RunningTurn, 'chatId' | 'subChatId'>,
): Promise<TurnPolicy> {
  // A turn without the user's memory also does without that of the brand.
  if (!policy.hasMemory || !isEcommerceTask({ chatId, subChatId })) return policy;
  try {
    const { documents, profiles, service } = (await load()).getBrandMemory();
    if (!reconciled.has(service)) service.requestReconcile();
    reconciled.add(service);
    const [{ body, condensed }, { profile }] = await Promise.all([
      documents.read(),
      profiles.read(),
    ]);
    const instructions = describeBrand(condensed ?? body, profile);
    if (!instructions) return policy;
    return { ...policy, systemPromptAppend: [...policy.systemPromptAppend, instructions] };
  } catch (error) {
    log.warn('Failed to read the brand memory for a turn', { errorName: errorName(error) });
    return policy;
  }
}
