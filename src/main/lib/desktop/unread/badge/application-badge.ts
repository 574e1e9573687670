import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { UnreadBadgeController } from './badge-controller.ts';

interface Deps {
  controller: Pick<UnreadBadgeController, 'setCount' | 'clear'>;
  /** Returns the window whose page counts the unread tasks. */
  getOwner: () => ShellWindow | undefined;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

/** The number of unread tasks at the application's icon. */
export class ApplicationBadge {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Takes the count of the page that owns the badge. Throws if its identity is no longer signed in. */
  updateApplicationUnreadCount(
    owner: ShellWindow | undefined,
    count: number,
    scope: LocalIdentityScope,
  ): void {
    const { controller, getOwner } = this.#deps;
    if (!owner || owner !== getOwner()) {
      this.#report('ignored', count);
      return;
    }
    try {
      assertLocalIdentityScope(scope);
    } catch (error) {
      this.#report('rejected', count);
      throw error;
    }
    this.#report('received', count);
    void controller.setCount(count);
  }

  clear(): void {
    this.#deps.controller.clear();
  }

  #report(status: 'ignored' | 'rejected' | 'received', count: number): void {
    if (this.#deps.platform !== 'darwin') return;
    this.#deps.log.info('Application unread count updated', { status, count });
  }
}
