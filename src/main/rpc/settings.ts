import * as z from 'zod';
import { getModelCatalogService } from '#main/lib/agent-engines/engines.ts';
import { readProxySetting, writeProxySetting } from '#main/lib/data/settings/proxy-choice.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { questionAutoSelectSetting } from '#main/lib/data/settings/setting-keys.ts';
import { getTaskFolder, setTaskFolder } from '#main/lib/data/workspaces/task-folder.ts';
import { getProxySettingApplier } from '#main/lib/network/proxy-setting.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { taskFolderSchema } from '#shared/chats/chat-requests.ts';
import { type ModelPreference, modelPreferenceSchema } from '#shared/models/model-preference.ts';
import { proxyChoiceSchema } from '#shared/proxy-setting.ts';
import { identityProcedure, router } from './trpc.ts';

/** What people choose on the settings pages, unless its owner has a router of its own. */
export const settingsProcedures = router({
  getModelPreference: identityProcedure.query((): ModelPreference =>
    modelPreferenceSchema.parse({
      modelLevel: getSetting('modelLevel'),
      thinkingLevel: getSetting('thinkingLevel'),
    }),
  ),
  setModelPreference: identityProcedure.input(modelPreferenceSchema).mutation(({ input }) => {
    setSetting('modelLevel', input.modelLevel);
    setSetting('thinkingLevel', input.thinkingLevel);
  }),
  /** Asks the server which models there are, instead of taking what is known. */
  refreshModels: identityProcedure.mutation(() =>
    getModelCatalogService().getDevizOvevModels({ forceRefresh: true }),
  ),

  /** Where tasks that work in none of the user's folders get theirs; null for the application's own place. */
  getTaskFolder: identityProcedure.query(() => getTaskFolder()),
  /** Fails with "TASK_FOLDER_UNAVAILABLE" when they cannot be made there. */
  setTaskFolder: identityProcedure
    .input(taskFolderSchema)
    .mutation(({ input }) => setTaskFolder(input.folder)),

  getQuestionAutoSelect: identityProcedure.query(
    () => getSetting(questionAutoSelectSetting) === true,
  ),
  setQuestionAutoSelect: identityProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => setSetting(questionAutoSelectSetting, input.enabled)),

  getProxy: identityProcedure.query(() => readProxySetting(getShell().secrets)),
  setProxy: identityProcedure.input(proxyChoiceSchema).mutation(async ({ input }) => {
    writeProxySetting(input, getShell().secrets);
    await getProxySettingApplier().apply(input);
  }),
});
