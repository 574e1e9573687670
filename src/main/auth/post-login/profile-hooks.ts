import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type LoginReason,
  loginReasons,
  type LoginUser,
  postLoginHookManager,
  type PostLoginHookManager,
} from './hook-manager.ts';

interface ProfilePostLoginHook {
  id: string;
  /** Defaults to every reason. */
  reasons?: readonly LoginReason[];
  run(user: LoginUser, reason: LoginReason): Promise<void>;
}

interface ProfileMainSlots {
  postLoginHooks?: readonly ProfilePostLoginHook[];
}

/** Holds the code that the product profile adds to the main process. The standard profile adds none. */
const profileMainSlots: ProfileMainSlots = {};

const registeredManagers = new WeakSet<PostLoginHookManager>();

/** Registers the profile's post-login hooks, once per manager. */
export function registerProfilePostLoginHooks(
  slots = profileMainSlots,
  manager = postLoginHookManager,
  log = createCategoryLogger('PostLogin'),
): void {
  if (registeredManagers.has(manager)) {
    log.debug('Profile post-login hooks already registered, skipping');
    return;
  }
  registeredManagers.add(manager);
  const hooks = normalizeProfilePostLoginHooks(slots.postLoginHooks);
  for (const hook of hooks) {
    manager.register({
      name: `profile:${hook.id}`,
      async onLogin(user, { reason }) {
        if (hook.reasons.includes(reason)) await runHook(hook, user, reason, log);
      },
    });
  }
  log.info('Profile post-login hooks registered', { count: hooks.length });
}

function normalizeProfilePostLoginHooks(
  hooks: readonly ProfilePostLoginHook[] = [],
): Required<ProfilePostLoginHook>[] {
  return hooks.map((hook) => ({ ...hook, reasons: hook.reasons ?? loginReasons }));
}

async function runHook(
  hook: ProfilePostLoginHook,
  user: LoginUser,
  reason: LoginReason,
  log: CategoryLogger,
): Promise<void> {
  const ids = { hasUserId: Boolean(user.userId), hasOrgId: Boolean(user.orgId) };
  const data = { hookId: hook.id, reason, ...ids };
  const startedAt = Date.now();
  log.info('Profile post-login hook started', data);
  try {
    await hook.run(user, reason);
    log.info('Profile post-login hook completed', { ...data, durationMs: Date.now() - startedAt });
  } catch (cause) {
    const outcome = { durationMs: Date.now() - startedAt, error: errorMessage(cause) };
    log.warn('Profile post-login hook failed', { ...data, ...outcome });
  }
}
