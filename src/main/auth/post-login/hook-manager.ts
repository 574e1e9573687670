import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** "restored" is a sign-in kept from an earlier launch. */
export const loginReasons = ['login', 'restored', 'identity-switch'] as const;

export type LoginReason = (typeof loginReasons)[number];

export interface LoginUser {
  userId: string;
  orgId?: string | null;
}

interface PostLoginHook {
  name: string;
  onLogin(user: LoginUser, context: { reason: LoginReason }): Promise<void>;
}

/** Runs the work that other areas do after each sign-in. A hook can neither delay nor fail the sign-in. */
export class PostLoginHookManager {
  readonly #hooks: PostLoginHook[] = [];
  readonly #log: CategoryLogger;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  register(hook: PostLoginHook): void {
    this.#hooks.push(hook);
    this.#log.info(`Hook registered: ${hook.name}`);
  }

  /** Starts the hooks in registration order after this call has returned, and waits for none. */
  fire(user: LoginUser, context: { reason: LoginReason }): void {
    if (this.#hooks.length === 0) {
      this.#log.debug('No post-login hooks registered, skipping');
      return;
    }
    this.#log.info(`Firing ${this.#hooks.length} post-login hook(s)`, context);
    for (const hook of this.#hooks) {
      Promise.resolve()
        .then(() => hook.onLogin(user, context))
        .catch((error: unknown) => {
          this.#log.warn(`PostLoginHook [${hook.name}] failed`, {
            ...context,
            error: errorMessage(error),
          });
        });
    }
  }
}

export const postLoginHookManager = new PostLoginHookManager({
  log: createCategoryLogger('PostLogin'),
});
