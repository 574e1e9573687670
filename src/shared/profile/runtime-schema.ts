import * as z from 'zod';
import { isRecord } from '../json.ts';
import { buildAgentSchema } from './schema/agent.ts';
import { extensionModules } from './schema/extensions.ts';
import { type SchemaKit, schemaKit } from './schema/kit.ts';
import { screenModules } from './schema/screens.ts';
import { serviceModules } from './schema/services.ts';

type RuntimeModules = ReturnType<typeof runtimeModules>;

/**
 * The settings that may differ between modes and that a server may override for an account. Every field is
 * optional.
 */
export type ProfileRuntime = {
  [Key in keyof RuntimeModules]?: z.output<ReturnType<RuntimeModules[Key]>>;
};

/** Returns a function for each module of the runtime section, which builds its schema. */
function runtimeModules(kit: SchemaKit) {
  return {
    ...screenModules(kit),
    ...extensionModules(kit),
    ...serviceModules(kit),
    agent: () => buildAgentSchema(kit),
    // Only a new package may change who owns the data on this device.
    localIdentityRelease: () => kit.never,
    sharedMigrationDirectories: () => kit.never,
    identityResourceDirectories: () => kit.never,
    selectiveAssignableSessionNamespaces: () => kit.never,
  };
}

/** Validates a packaged runtime section. An unknown key is an error. */
export const runtimeSchema = buildRuntimeSchema(true);

/** Validates a remote override. Unknown keys are dropped, and an invalid value rejects the whole document. */
export const runtimeOverrideSchema = buildRuntimeSchema(false);

/** The schema has more than a thousand parts, so only those of the modules that a document holds are built. */
function buildRuntimeSchema(strict: boolean) {
  const built = new Map<string, z.ZodType>();
  const open = (kit: SchemaKit) => ({ kit, modules: Object.entries(runtimeModules(kit)) });
  let parts: ReturnType<typeof open> | undefined;
  return z.unknown().transform((document, context): ProfileRuntime => {
    const { kit, modules } = (parts ??= open(schemaKit(strict)));
    const names = isRecord(document) ? Object.keys(document) : [];
    const fields: Record<string, z.ZodType> = {};
    for (const [name, build] of modules) {
      if (!names.includes(name)) continue;
      fields[name] = built.get(name) ?? build();
      built.set(name, fields[name]);
    }
    const { data, error } = kit.options(fields).safeParse(document);
    if (!error) return data as ProfileRuntime;
    context.issues.push(...(error.issues as z.core.$ZodRawIssue[]));
    return z.NEVER;
  });
}
