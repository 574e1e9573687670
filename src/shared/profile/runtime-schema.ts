import * as z from 'zod';
import { buildAgentSchema } from './schema/agent.ts';
import { extensionModules } from './schema/extensions.ts';
import { type SchemaKit, schemaKit } from './schema/kit.ts';
import { screenModules } from './schema/screens.ts';
import { serviceModules } from './schema/services.ts';

/**
 * The settings that may differ between modes and that a server may override for an account. Every field is
 * optional.
 */
export type ProfileRuntime = z.output<ReturnType<typeof buildRuntimeSchema>>;

function buildRuntimeSchema(strict: boolean) {
  const kit = schemaKit(strict);
  return kit.options(buildRuntimeShape(kit));
}

/** Returns the schema of each module of the runtime section. */
function buildRuntimeShape(kit: SchemaKit) {
  return {
    ...screenModules(kit),
    ...extensionModules(kit),
    ...serviceModules(kit),
    agent: buildAgentSchema(kit),
    // Only a new package may change who owns the data on this device.
    localIdentityRelease: kit.never,
    sharedMigrationDirectories: kit.never,
    identityResourceDirectories: kit.never,
    selectiveAssignableSessionNamespaces: kit.never,
  };
}

/** Validates a packaged runtime section. An unknown key is an error. */
export const runtimeSchema = z.lazy(() => buildRuntimeSchema(true));

/** Validates a remote override. Unknown keys are dropped, and an invalid value rejects the whole document. */
export const runtimeOverrideSchema = z.lazy(() => buildRuntimeSchema(false));
