import * as z from 'zod';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getEnvironmentRelauncher } from '#main/lib/desktop/relaunch.ts';
import { buildValues } from '#shared/build-values.ts';
import { identityProcedure, router } from './trpc.ts';

const environmentSchema = z.enum(['production', 'test', 'staging', 'dev']);

/** Only test installations may switch: a pre-release build, or one whose deployment was set by hand. */
function canSwitch(): boolean {
  const isSetByHand = getServiceEndpoints().readVariable('DOVRI_ENV') !== undefined;
  return buildValues.channel !== 'stable' || isSetByHand;
}

export const deploymentProcedures = router({
  get: identityProcedure.query(() => ({
    current: getServiceEndpoints().getDeploymentEnvironment(),
    environments: environmentSchema.options,
    canSwitch: canSwitch(),
  })),
  switch: identityProcedure
    .input(
      z
        .object({ environment: environmentSchema, developmentOrigin: z.string().optional() })
        .refine(canSwitch, 'This installation cannot switch its deployment'),
    )
    .mutation(({ input: { environment, developmentOrigin } }) =>
      getEnvironmentRelauncher().switchDeploymentEnvironmentAndRestart(
        environment,
        developmentOrigin,
      ),
    ),
});
