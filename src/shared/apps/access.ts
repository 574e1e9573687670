import * as z from 'zod/mini';
import {
  AGENT_CONNECTORS_PERMISSION,
  AGENT_HOOKS_PERMISSION,
  PACKAGES_PERMISSION,
} from './permissions.ts';

const texts = z.catch(z.array(z.string()), []);
/** What names the servers that a page may reach. */
const securitySchema = z.catch(
  z.object({
    csp: z.object({ connectDomains: texts, frameDomains: texts, resourceDomains: texts }),
  }),
  { csp: { connectDomains: [], frameDomains: [], resourceDomains: [] } },
);
const viewSchema = z.object({
  entrypoints: z.catch(z.array(z.object({ extensions: texts })), []),
  security: securitySchema,
});
const toolPageSchema = z.object({ mcpApp: z.object({ _meta: z.object({ ui: securitySchema }) }) });
const manifestSchema = z.object({
  permissions: texts,
  mainAgent: z.optional(z.unknown()),
  runtime: z.catch(z.object({ toolCatalog: z.optional(z.unknown()) }), {}),
  capabilities: z.catch(z.object({ views: z.catch(z.array(viewSchema), []) }), { views: [] }),
});

/** Something that an application may do. Pages have a sentence for each kind. */
export type AppAccess =
  | {
      readonly kind:
        | 'view'
        | 'tools'
        | 'agent'
        | 'skills'
        | 'work'
        | 'hooks'
        | 'tasks'
        | 'schedules'
        | 'apps';
    }
  | { readonly kind: 'chat' | 'connectors' }
  | { readonly kind: 'files' | 'network' | 'other'; readonly names: readonly string[] };

const permissionKinds: Readonly<
  Record<string, Exclude<AppAccess['kind'], 'files' | 'network' | 'other'>>
> = {
  [AGENT_HOOKS_PERMISSION]: 'hooks',
  [AGENT_CONNECTORS_PERMISSION]: 'connectors',
  'sessions.native': 'tasks',
  'scheduledTasks.manage': 'schedules',
  [PACKAGES_PERMISSION]: 'apps',
  'chat.input.write': 'chat',
  'chat.messages.submit': 'chat',
};

/** Returns the servers that the pages of an application's tools may reach, from its Tool Catalog. */
export function listToolPageServers(toolCatalog: unknown): string[] {
  const { data } = z.safeParse(z.object({ tools: z.array(z.unknown()) }), toolCatalog);
  const pages = (data?.tools ?? []).flatMap((tool) => z.safeParse(toolPageSchema, tool).data ?? []);
  return unique(pages.flatMap(({ mcpApp }) => listServers(mcpApp._meta.ui)));
}

/**
 * Returns what the package with this `manifest.json` may do, the most far-reaching last. `toolPageServers` are those that
 * only its Tool Catalog names.
 */
export function describeAppAccess(
  manifest: unknown,
  toolPageServers: readonly string[] = [],
): AppAccess[] {
  const { success, data } = z.safeParse(manifestSchema, manifest);
  if (!success) return [];
  const { permissions, runtime, mainAgent, capabilities } = data;
  const { views } = capabilities;
  const files = views.flatMap(({ entrypoints }) =>
    entrypoints.flatMap((entry) => entry.extensions),
  );
  const hosts = [...views.flatMap(({ security }) => listServers(security)), ...toolPageServers];
  const kindOf = (name: string) =>
    Object.hasOwn(permissionKinds, name) ? permissionKinds[name] : undefined;
  const kinds = new Set(permissions.flatMap((name) => kindOf(name) ?? []));
  const others = permissions.filter((name) => !kindOf(name));
  return [
    ...(views.length > 0 ? [{ kind: 'view' } as const] : []),
    ...(runtime.toolCatalog !== undefined ? [{ kind: 'tools' } as const] : []),
    ...(mainAgent !== undefined ? [{ kind: 'agent' } as const] : []),
    // Any version may bring skills, of which the manifest says nothing. The user's own agent gets them.
    { kind: 'skills' },
    // Every application has code, and all code may ask the agent for something.
    { kind: 'work' },
    ...(files.length > 0 ? [{ kind: 'files', names: unique(files) } as const] : []),
    ...(hosts.length > 0 ? [{ kind: 'network', names: unique(hosts.map(hostOf)) } as const] : []),
    ...Array.from(kinds, (kind) => ({ kind })),
    ...(others.length > 0 ? [{ kind: 'other', names: others } as const] : []),
  ];
}

function listServers({ csp }: z.infer<typeof securitySchema>): string[] {
  return [...csp.connectDomains, ...csp.frameDomains, ...csp.resourceDomains];
}

/** Returns what an application may do beyond what was known. */
export function findNewAccess(
  access: readonly AppAccess[],
  known: readonly AppAccess[],
): AppAccess[] {
  return access.filter((item) => {
    const before = known.find(({ kind }) => kind === item.kind);
    if (!before) return true;
    if (!('names' in item) || !('names' in before)) return false;
    return item.names.some((name) => !before.names.includes(name));
  });
}

function unique(names: readonly string[]): string[] {
  return [...new Set(names)];
}

/** The manifest of an installed application has one spelling for each server, and that of an update any. */
function hostOf(origin: string): string {
  return origin.toLowerCase().replaceAll(/^\w+:\/\/|(?::443)?\/?$/g, '');
}
