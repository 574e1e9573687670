import * as z from 'zod';
import { getModelActivities } from '#main/auth/usage/account-model-activities.ts';
import {
  subscribeUsageGuardNotices,
  type UsageGuardNotice,
} from '#main/auth/usage/usage-guard-notices.ts';
import { creditAlertSetting } from '#main/auth/usage/usage-guard.ts';
import { getModelCatalogService } from '#main/lib/agent-engines/engines.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';
import {
  modelLevelSetting,
  thinkingLevelSetting,
} from '#main/lib/data/settings/model-preferences.ts';
import { readProxySetting, writeProxySetting } from '#main/lib/data/settings/proxy-choice.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { questionAutoSelectSetting } from '#main/lib/permissions/interactions/question-settings.ts';
import { tourSeenSetting } from '#main/lib/data/settings/tour-seen.ts';
import { getTaskFolder, setTaskFolder } from '#main/lib/data/workspaces/task-folder.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getFeatureFlags } from '#main/lib/remote-config/page-flags.ts';
import { shellEnvironmentChoice } from '#main/lib/host-tools/shell/execution-environment.ts';
import { saveVmBackend } from '#main/lib/host-tools/shell/vm-backend.ts';
import { creditAlertSettingsSchema } from '#shared/account/usage.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { taskFolderSchema } from '#shared/chats/chat-requests.ts';
import { type ModelPreference, modelPreferenceSchema } from '#shared/models/model-preference.ts';
import { escapeCredentials, hidePassword, restorePassword } from '#shared/proxy-password.ts';
import { proxyChoiceSchema } from '#shared/proxy-setting.ts';
import { sensitiveResultProcedures } from './sensitive-checks.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

/** Procedures for the settings whose owners have no router of their own. */
export const settingsProcedures = router({
  ...sensitiveResultProcedures,
  getFeatureFlags: identityProcedure.query(() => getFeatureFlags()),

  getModelPreference: identityProcedure.query((): ModelPreference => ({
    modelLevel: getSetting(modelLevelSetting),
    thinkingLevel: getSetting(thinkingLevelSetting),
  })),
  setModelPreference: identityProcedure.input(modelPreferenceSchema).mutation(({ input }) => {
    writeTransaction(() => {
      setSetting(modelLevelSetting, input.modelLevel);
      setSetting(thinkingLevelSetting, input.thinkingLevel);
    });
  }),
  /** Fetches the model list from the server, bypassing the cache. */
  refreshModels: identityProcedure.mutation(() =>
    getModelCatalogService().getDevizOvevModels({ forceRefresh: true }),
  ),

  /** Returns the parent folder for tasks without a project, or null for the default location. */
  getTaskFolder: identityProcedure.query(() => getTaskFolder()),
  /** Throws `TASK_FOLDER_UNAVAILABLE` if task directories cannot be created in the folder. */
  setTaskFolder: identityProcedure
    .input(taskFolderSchema)
    .mutation(({ input }) => setTaskFolder(input.folder)),

  onUsageGuardNotice: identityProcedure.subscription(({ signal }) =>
    eventStream<UsageGuardNotice>(subscribeUsageGuardNotices, signal),
  ),
  getCreditAlert: identityProcedure.query(() => getSetting(creditAlertSetting)),
  setCreditAlert: identityProcedure
    .input(creditAlertSettingsSchema.partial())
    .mutation(({ input }) =>
      setSetting(creditAlertSetting, { ...getSetting(creditAlertSetting), ...input }),
    ),
  getModelActivities: identityProcedure.query(() => getModelActivities()),

  getQuestionAutoSelect: identityProcedure.query(() => getSetting(questionAutoSelectSetting)),
  setQuestionAutoSelect: identityProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => {
      setSetting(questionAutoSelectSetting, input.enabled);
      runtimeInteractionCoordinator.followAutoSelectSetting();
    }),

  isTourSeen: identityProcedure.query(() => getSetting(tourSeenSetting)),
  rememberTour: identityProcedure.mutation(() => setSetting(tourSeenSetting, true)),

  getVmBackend: identityProcedure.query(
    () => shellEnvironmentChoice.getShellExecutionEnvironment() === 'vm',
  ),
  saveVmBackend: identityProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => saveVmBackend(input.enabled)),

  /**
   * The address has dots in place of its password. `setProxy` takes them to mean the stored one. The proxy belongs to this
   * computer, and without the right one nobody can sign in.
   */
  getProxy: publicProcedure.query(() => {
    const { mode, url } = readProxySetting(getShell().secrets);
    return { mode, url: url && hidePassword(url) };
  }),
  setProxy: publicProcedure.input(proxyChoiceSchema).mutation(async ({ input }) => {
    const { secrets } = getShell();
    const stored = readProxySetting(secrets).url ?? '';
    const url = input.url && escapeCredentials(restorePassword(input.url, stored));
    writeProxySetting({ ...input, url }, secrets);
    await getProxyController().apply({ ...input, url });
  }),
});
