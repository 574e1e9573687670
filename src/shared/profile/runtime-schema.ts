import * as z from 'zod';
import { buildAgentSchema } from './schema/agent.ts';
import { extensionModules } from './schema/extensions.ts';
import { schemaKit } from './schema/kit.ts';
import { screenModules } from './schema/screens.ts';
import { serviceModules } from './schema/services.ts';

/** What may differ between modes and what a server may adjust for an account. Everything may be missing. */
export type ProfileRuntime = z.output<ReturnType<typeof buildRuntimeSchema>>;

function buildRuntimeSchema(strict: boolean) {
  const kit = schemaKit(strict);
  return kit.options({
    ...screenModules(kit),
    ...extensionModules(kit),
    ...serviceModules(kit),
    agent: buildAgentSchema(kit),
    // Who owns the data on this device changes with the package only, never from outside.
    localIdentityRelease: kit.never,
    sharedMigrationDirectories: kit.never,
    identityResourceDirectories: kit.never,
    selectiveAssignableSessionNamespaces: kit.never,
  });
}

/** For runtime sections that ship with the application: a misspelt key is an error. */
export const runtimeSchema = z.lazy(() => buildRuntimeSchema(true));

/** For what a server sends: unknown keys are dropped, a wrong value refuses the whole document. */
export const runtimeOverrideSchema = z.lazy(() => buildRuntimeSchema(false));
