import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

const log = createCategoryLogger('Artifacts');

/** Announces that an answer was stored, which may have changed the files of its conversation. */
export const artifactDeliveryChanges = new Emitter<{
  identityScope: LocalIdentityScope;
  chatId: string;
  subChatId: string;
}>((error) => log.warn('Failed to announce stored artifacts', { error: errorMessage(error) }));
