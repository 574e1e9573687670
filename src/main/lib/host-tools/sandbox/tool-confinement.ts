import { isPublicWebAddress, refuseAddress } from '#platform/sandbox-network/public-address.ts';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import type { SandboxVerdict, ToolSandbox } from '#main/lib/permissions/permission-sandbox.ts';
import type { ToolAction } from '#main/lib/permissions/tool-action.ts';
import { sendsData } from '#main/lib/permissions/web-form.ts';
import type { FileRestrictions } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { VzxAccessBroker } from './access/access-broker.ts';
import type { VzxDirectoryAccessStore } from './access/directory-access-store.ts';
import { judgePath } from './access/access-judgement.ts';
import { captureExecutionGrant } from './access/execution-grants.ts';
import { canonicalizeRuntimePath } from './access/runtime-paths.ts';
import { normalizeHost } from '#platform/sandbox-network/local-addresses.ts';
import { formatVzxNetworkPolicyDenial } from './network/network-policy.ts';
import type { SandboxNetwork } from './network/sandbox-network.ts';
import { isUsedByGit } from './repositories/protect-repositories.ts';
import { findGitDirectory, getPathAccess, type SandboxPolicy } from '../shell/sandbox-policy.ts';

interface Deps {
  /** Returns the policy with the conversation's standing grants. */
  getPolicy: (subChatId: string, workspace: string) => SandboxPolicy;
  broker: Pick<VzxAccessBroker, 'addSessionGrant' | 'listSessionGrants'>;
  store: Pick<VzxDirectoryAccessStore, 'addLinuxExecutionGrant' | 'takeRequested'>;
  network: Pick<SandboxNetwork, 'judge' | 'approve' | 'isApproved'>;
  t: Translator;
}

/**
 * Holds the file and web tools, which run in the main process, to the same policy and grants as sandboxed commands. What
 * is sensitive is so without a sandbox, too, also for a command that names it.
 */
export class ToolConfinement implements ToolSandbox {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async judgeAction(
    turn: GuardedTurn,
    action: ToolAction,
    workspace: string,
  ): Promise<SandboxVerdict> {
    const { subChatId, policy: turnPolicy } = turn;
    const isSandboxed = turnPolicy.executionEnvironment === 'sandbox';
    const protectedPlace: SandboxVerdict = {
      decision: 'prompt',
      warning: this.#deps.t('sandbox.access.sensitive'),
    };
    if (action.kind === 'web-page' && isSandboxed) return this.#judgePage(subChatId, action);
    if (action.kind === 'web-page' || action.kind === 'tool') return { decision: 'default' };
    if (action.kind === 'command' && isSandboxed) {
      const originals = action.documents.flatMap(({ original }) => original ?? []);
      const policy = this.#deps.getPolicy(subChatId, workspace);
      // Elsewhere, other rights decide, or the command has files of its own. What stays closed, such as the home folder
      // itself, is read-only to the command, and the rest of it runs.
      const canOpen = (place: string): boolean =>
        isPathInside(policy.homeDirectory, place) &&
        getPathAccess(policy, place) !== 'readwrite' &&
        findGitDirectory(place) === undefined &&
        judgePath(policy, place, false).decision !== 'forbidden';
      let verdict: SandboxVerdict = { decision: 'default' };
      for (const place of [...originals, ...action.changedPlaces.filter(canOpen)]) {
        const judgement = judgePath(policy, place, false);
        if (judgement.decision === 'forbidden') return judgement;
        if (judgement.decision === 'prompt') verdict = protectedPlace;
        // The card names this place, so approving the command also opens it.
        const grant = captureExecutionGrant({ path: place, access: 'readwrite' });
        this.#deps.store.addLinuxExecutionGrant(subChatId, grant, () => true, true);
      }
      return { ...verdict, access: this.#deps.store.takeRequested(subChatId, action.command) };
    }
    const policy = this.#deps.getPolicy(subChatId, workspace);
    if (action.kind === 'command') {
      const isOpen = (file: string): boolean => getPathAccess(policy, file) !== 'sensitive';
      return action.namedFiles.every(isOpen) ? { decision: 'default' } : protectedPlace;
    }
    if (action.kind === 'deletion') {
      const isOpen = (file: string): boolean => {
        const target = canonicalizeRuntimePath(file, workspace) ?? file;
        return ['allow', 'default'].includes(judgePath(policy, target, false).decision);
      };
      return action.paths.every(isOpen) ? { decision: 'default' } : protectedPlace;
    }
    const isRead = action.kind !== 'file-change';
    const judgement =
      !isRead && (await isUsedByGit(action.path, policy.readwritePaths))
        ? { decision: 'prompt' as const }
        : judgePath(policy, action.path, isRead);
    if (judgement.decision === 'forbidden') return judgement;
    if (judgement.decision === 'prompt') return protectedPlace;
    // In the task's own folders, the permission mode still decides about changes, as it does for commands.
    const isFree =
      isSandboxed &&
      judgement.decision === 'allow' &&
      (isRead || this.#isGranted(subChatId, action.path));
    return { decision: isFree ? 'allow' : 'default' };
  }

  noteApproval(
    { subChatId, policy }: GuardedTurn,
    action: ToolAction,
    scope: 'once' | 'task',
  ): void {
    const { broker, network } = this.#deps;
    if (policy.executionEnvironment !== 'sandbox') return;
    if (action.kind === 'command') {
      for (const site of action.sites ?? []) network.approve(subChatId, site, action.command);
    }
    if (scope === 'once' || !('path' in action)) return;
    broker.addSessionGrant(subChatId, {
      path: action.kind === 'folder-search' ? action.path : action.folder,
      access: action.kind === 'file-change' ? 'readwrite' : 'readonly',
    });
  }

  /** Returns what the agent's file tools must not touch unasked, even inside the task's folders. */
  getFileRestrictions(subChatId: string, workspace: string): FileRestrictions {
    const policy = this.#deps.getPolicy(subChatId, workspace);
    const isHidden = (file: string): boolean =>
      ['sensitive', 'denied'].includes(getPathAccess(policy, file));
    return {
      isHidden,
      hiddenPaths: [...policy.sensitivePaths, ...policy.deniedPaths].filter(isHidden),
    };
  }

  #isGranted(subChatId: string, file: string): boolean {
    return this.#deps.broker
      .listSessionGrants(subChatId)
      .some(
        ({ path, access }) =>
          access === 'readwrite' && isPathInside(path, file) && !isHiddenBelow(path, file),
      );
  }

  /** A look-up already sends the name out. So what it leads to is checked only on connecting. */
  #judgePage(subChatId: string, page: { url: string }): SandboxVerdict {
    const { network } = this.#deps;
    const host = hostOf(page);
    if (network.judge(subChatId, host) === 'deny') {
      return { decision: 'forbidden', reason: formatVzxNetworkPolicyDenial([host]) };
    }
    if (!isPublicWebAddress(page.url)) {
      return { decision: 'forbidden', reason: refuseAddress(host).message };
    }
    const isFree = network.isApproved(subChatId, host) && !sendsData(page.url);
    return { decision: isFree ? 'allow' : 'default' };
  }
}

function hostOf({ url }: { url: string }): string {
  return normalizeHost(new URL(url).hostname);
}

/** An approval for a folder never covers its hidden files, which other programs may run. */
function isHiddenBelow(folder: string, file: string): boolean {
  return /[\\/]\./.test(file.slice(folder.length));
}
