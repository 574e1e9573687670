import { getModelCatalogService } from '#main/lib/agent-engines/engines.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { getProxySettingApplier } from '#main/lib/network/proxy-setting.ts';
import { type ModelPreference, modelPreferenceSchema } from '#shared/models/model-preference.ts';
import { proxyChoiceSchema, proxySettingSchema } from '#shared/proxy-setting.ts';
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

  getProxy: identityProcedure.query(() => proxySettingSchema.parse(getSetting('proxy') ?? {})),
  setProxy: identityProcedure.input(proxyChoiceSchema).mutation(async ({ input }) => {
    setSetting('proxy', input);
    await getProxySettingApplier().apply(input);
  }),
});
