import * as z from 'zod';
import { getModelCatalogService } from '#main/lib/agent-engines/engines.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';
import {
  modelLevelSetting,
  thinkingLevelSetting,
} from '#main/lib/data/settings/model-preferences.ts';
import { readProxySetting, writeProxySetting } from '#main/lib/data/settings/proxy-choice.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { questionAutoSelectSetting } from '#main/lib/permissions/interactions/question-settings.ts';
import { getTaskFolder, setTaskFolder } from '#main/lib/data/workspaces/task-folder.ts';
import { getProxySettingApplier } from '#main/lib/network/proxy-setting.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { taskFolderSchema } from '#shared/chats/chat-requests.ts';
import { type ModelPreference, modelPreferenceSchema } from '#shared/models/model-preference.ts';
import { proxyChoiceSchema } from '#shared/proxy-setting.ts';
import { identityProcedure, router } from './trpc.ts';

/** Procedures for the settings whose owners have no router of their own. */
export const settingsProcedures = router({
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

  getQuestionAutoSelect: identityProcedure.query(() => getSetting(questionAutoSelectSetting)),
  setQuestionAutoSelect: identityProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => setSetting(questionAutoSelectSetting, input.enabled)),

  getProxy: identityProcedure.query(() => readProxySetting(getShell().secrets)),
  setProxy: identityProcedure.input(proxyChoiceSchema).mutation(async ({ input }) => {
    writeProxySetting(input, getShell().secrets);
    await getProxySettingApplier().apply(input);
  }),
});
