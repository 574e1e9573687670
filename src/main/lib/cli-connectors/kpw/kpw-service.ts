import { t } from '#main/lib/desktop/language.ts';
import type { ToolService } from '../service-tools/tool-service.ts';
import type { KpwAccountMode } from './account-mode.ts';
import {
  getKpwAuthStatus,
  getKpwUserProfile,
  logoutKpw,
  startKpwLogin,
} from './execution/account.ts';
import { trackKpwAction } from './execution/action-tracking.ts';
import { handleKpwBash, showNotAuthenticated } from './execution/handle-kpw-bash.ts';
import {
  getKpwManagedAuthRuntimeSnapshot,
  prefetchKpwManagedCredential,
  retryKpwManagedCredential,
} from './execution/managed-auth.ts';
import { findKpwProgram } from './release.ts';
import { captureKpwLocalOperation } from './site/local-operation.ts';

interface Deps {
  mode: KpwAccountMode;
  /** Brings the program and the skills to the release of this build. Does not wait for a download unless it must. */
  updateTool: () => Promise<void>;
  /** Says whether the current identity may use the account that the tool is signed in with on this computer. */
  localProfile: { isAllowed: () => boolean; allow: (isAllowed: boolean) => void };
}

/** Drives the workspace's tool, which works with the organisation's credential or with the user's own sign-in. */
export function createKpwService({ mode, updateTool, localProfile }: Deps): ToolService {
  return {
    variablePrefix: 'KPW_',
    getVariables: () => ({ ...captureKpwLocalOperation().env }),

    async readAccount() {
      if ((await mode.activate()) === 'managed') {
        const hasFailed = getKpwManagedAuthRuntimeSnapshot().errorCode !== undefined;
        await (hasFailed ? retryKpwManagedCredential : prefetchKpwManagedCredential)(() => true);
        return { name: t('kpw.organization') };
      }
      if (!localProfile.isAllowed()) return undefined;
      const { authenticated, unknown, userName, orgName } = await getKpwAuthStatus();
      if (unknown) throw new Error(t('cliTools.noAnswer'));
      if (!authenticated) return undefined;
      const name = userName ?? (await getKpwUserProfile())?.orgUserName;
      return { name: [name, orgName].filter(Boolean).join(', ') || undefined };
    },

    signIn: (_run, present, signal) =>
      trackKpwAction('sign-in', async () => {
        const isAllowed = () => !signal.aborted;
        const { success, message } = await startKpwLogin({ signal, isAllowed, present });
        signal.throwIfAborted();
        if (!success) throw new Error(message);
        localProfile.allow(true);
        mode.useOwnAccount();
      }),

    async signOut() {
      // From now on nothing uses the account, whatever fails below.
      const hadAccount = localProfile.isAllowed();
      localProfile.allow(false);
      mode.useOwnAccount();
      if (!hadAccount || !(await findKpwProgram())) return;
      const { success, message } = await logoutKpw();
      if (!success) throw new Error(message);
    },

    async execute(_run, invocation) {
      if ((await mode.activate()) === 'manual' && !localProfile.isAllowed()) {
        showNotAuthenticated(invocation.call.subChatId);
        throw new Error(t('cliTools.signInInSettings'));
      }
      await updateTool();
      return handleKpwBash(invocation);
    },
  };
}
