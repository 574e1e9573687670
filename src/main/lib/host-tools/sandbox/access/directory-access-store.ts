import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import type { RequestedAccess } from '#main/lib/permissions/permission-sandbox.ts';
import type { ExecutionEnvironmentStore } from '../../shell/execution-environment-store.ts';
import type { VzxAccessBroker } from './access-broker.ts';
import { createLinuxExecutionGrantGuard, type LinuxExecutionGrant } from './execution-grants.ts';
import type { AccessGrant } from './grant-store.ts';

interface Deps {
  broker: Pick<VzxAccessBroker, 'listSessionGrants'>;
  environments: Pick<ExecutionEnvironmentStore, 'get'>;
}

interface Request {
  subChatId: string;
  agentCommand?: string;
}

interface GuardedGrant {
  grant: LinuxExecutionGrant;
  holds: () => boolean;
  /** True while the access waits for the review of the command that needs it. */
  isUnreviewed?: boolean;
  /** The command that was reviewed together with the access. No other one gets it. */
  command?: string;
}

/** Holds the grants that become mounts before a command starts, because Linux cannot ask while it runs. */
export class VzxDirectoryAccessStore {
  readonly #deps: Deps;
  /** Each entry is the approval scope of its grants: removing it revokes even those that were taken. */
  readonly #scopes = new ConversationMap<{ grants: GuardedGrant[] }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Adds a grant for the conversation's next command. An unreviewed one opens nothing before `takeRequested` has returned
   * it and it was granted. Returns false if the grant cannot hold.
   */
  addLinuxExecutionGrant(
    subChatId: string,
    grant: LinuxExecutionGrant,
    isReviewCurrent: () => boolean,
    isUnreviewed = false,
  ): boolean {
    const approvalScope = this.#scopes.get(subChatId) ?? { grants: [] };
    this.#scopes.set(subChatId, approvalScope);
    const holds = createLinuxExecutionGrantGuard(
      { subChatId, approvalScope, isReviewCurrent, grant },
      { environments: this.#deps.environments, store: this },
    );
    if (!holds()) return false;
    approvalScope.grants.push({ grant, holds, isUnreviewed });
    return true;
  }

  /** Removes and returns the unreviewed access, if any. The command gets it once it is granted, and nobody otherwise. */
  takeRequested(subChatId: string, command: string): RequestedAccess | undefined {
    const scope = this.#scopes.get(subChatId);
    const taken = scope?.grants.filter(({ isUnreviewed }) => isUnreviewed) ?? [];
    if (!scope || taken.length === 0) return undefined;
    scope.grants = scope.grants.filter((each) => !taken.includes(each));
    return {
      places: taken.map(({ grant: { path, access } }) => ({ path, access })),
      grant: () =>
        void scope.grants.push(...taken.map(({ grant, holds }) => ({ grant, holds, command }))),
    };
  }

  isLinuxApprovalCurrent(subChatId: string, approvalScope: object): boolean {
    return this.#scopes.get(subChatId) === approvalScope;
  }

  /** Removes and returns the grants that wait for the next command and still hold. */
  takeLinuxExecutionGrants({ subChatId, agentCommand }: Request): {
    grants: LinuxExecutionGrant[];
    isStillAuthorized: () => boolean;
  } {
    const scope = this.#scopes.get(subChatId);
    const isForThis = ({ isUnreviewed, command }: GuardedGrant): boolean =>
      !isUnreviewed && (command === undefined || command === agentCommand);
    const taken = (scope?.grants ?? []).filter((each) => isForThis(each) && each.holds());
    if (scope) scope.grants = scope.grants.filter((each) => !isForThis(each));
    return {
      grants: taken.map(({ grant }) => grant),
      isStillAuthorized: () => taken.every(({ holds }) => holds()),
    };
  }

  /** Returns the grants that last for the whole conversation. */
  getLinuxPathGrants({ subChatId }: Request): AccessGrant[] {
    return this.#deps.broker.listSessionGrants(subChatId);
  }

  clearLinuxExecutionGrants(): void {
    this.#scopes.clear();
  }

  clearSession(subChatId: string): void {
    this.#scopes.delete(subChatId);
  }
}

/** Takes everything that one execution is granted. */
export function takeLinuxExecutionAccess(request: Request, store: VzxDirectoryAccessStore) {
  const { grants, isStillAuthorized } = store.takeLinuxExecutionGrants(request);
  return {
    grants: [...store.getLinuxPathGrants(request), ...grants].map((grant) => ({ ...grant })),
    directories: grants
      .filter(({ objectType }) => objectType === 'directory')
      .map(({ path: directory, access }) => ({ directory, access })),
    isStillAuthorized,
  };
}
