import { findCallerNamespace } from '#main/lib/data/chats/read-chats.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { ecommerceFlag, ecommerceModeId } from '#shared/industry-editions/ecommerce.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** The namespace of the tasks that belong to the e-commerce edition. */
export const ECOMMERCE_SESSION_NAMESPACE = 'ecommerce';

/** Tells pages whether the user works in the e-commerce edition, until disposed. */
export function startEditionFlag(): Dispose {
  return exposeFeatureFlag(ecommerceFlag, {
    get: () => AppProfile.appModeId === ecommerceModeId,
    onChange: AppProfile.onRuntimeChange,
  });
}

/** Returns whether a task belongs to the e-commerce edition, which need not be the one on screen. */
export function isEcommerceTask({
  chatId,
  subChatId,
}: {
  chatId?: string;
  subChatId?: string;
}): boolean {
  if (chatId === undefined || subChatId === undefined) return false;
  return findCallerNamespace({ chatId, subChatId }) === ECOMMERCE_SESSION_NAMESPACE;
}
