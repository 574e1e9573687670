import * as z from 'zod';
import { POLICY_ENTRIES } from '../manifest/policy-entries.ts';
import { isExactHttpsOrigin, isHttpsOrigin } from '../urls.ts';
import type { SchemaKit } from './kit.ts';

/** The sources that a connector can come from. */
export const CONNECTOR_ACCESS_SOURCES = [
  'recommended',
  'kpw',
  'custom',
  'legacy_builtin',
  'market',
  'enterprise',
  'plugin',
  'google',
  'lark',
  'wecom',
  'internal',
] as const;

export type ConnectorAccessSource = (typeof CONNECTOR_ACCESS_SOURCES)[number];

export function isConnectorAccessSource(value: unknown): value is ConnectorAccessSource {
  return (CONNECTOR_ACCESS_SOURCES as readonly unknown[]).includes(value);
}

/** Accepts only an exact HTTPS origin, because callers append their own paths. */
export const gatewayOriginSchema = z.lazy(() =>
  z.string().refine(isExactHttpsOrigin, '网关环境必须使用精确 HTTPS origin'),
);

export function buildConnectorsSchema(kit: SchemaKit) {
  const { object, options, strings, text, flag, visibility, strict } = kit;
  const origin = gatewayOriginSchema;
  const mcpOrigins = z
    .array(text.refine((url) => isHttpsOrigin(url) && !url.includes('*')))
    .max(20);

  return options({
    visibility,
    sources: options({
      kpwLoginOrigin: origin,
      kpwMcpOrigin: origin,
      kpwTerminalOrigin: origin,
      kpwPreLoginOrigin: origin,
      kpwPreMcpOrigin: origin,
      kpwPreTerminalOrigin: origin,
    }),
    policy: options({
      presetServers: buildPresetConnectorsSchema(kit),
      allowLocalImportedCliIdentityTicket: flag,
      kpwSite: z.enum(POLICY_ENTRIES['connectors.kpwSite'].values),
      forceAllowPersonalUpload: flag,
      enterpriseMarketImpl: text,
      enterpriseMarketEmptyStatePresentation: emptyStatePresentation(),
      marketSourceStrategy: text,
      marketSortBy: z.enum(POLICY_ENTRIES['connectors.marketSortBy'].values),
      blockedSources: strict
        ? z.array(z.enum(CONNECTOR_ACCESS_SOURCES))
        : strings.transform((sources) => sources.filter(isConnectorAccessSource)),
      blockedIds: strings,
      tambloMcpAllowedOrigins: mcpOrigins,
      testTambloMcpAllowedOrigins: mcpOrigins,
      tambloMcpChannels: z
        .record(text.min(1).max(256), text.regex(/^[A-Za-z0-9_-]{1,256}$/))
        .refine((channels) => Object.keys(channels).length <= 100),
      mcpAnalysisConnectorIds: strings,
      httpAnalysisConnectorIds: strings,
      feltoDesktopLogin: object({ origin }),
      ms365LoopbackRedirect: flag,
      ms365WorkerProxy: flag,
      banner: bannerPolicyShape(kit),
      stdioConnectRetryEnabled: flag,
      commandHooks: z.union([z.literal(false), buildCommandHooksSchema(kit)]),
    }),
  });
}

export type CommandHookRule = z.infer<ReturnType<typeof buildCommandHookRuleSchema>>;

/** Builds the schema of what happens after commands of command-line tools. `false` switches all of it off. */
function buildCommandHooksSchema(kit: SchemaKit) {
  return kit.options({
    enabled: kit.flag,
    /** Replaces the built-in rules. */
    rules: z.array(buildCommandHookRuleSchema(kit)).max(100),
  });
}

function buildCommandHookRuleSchema({ object, options, name, text }: SchemaKit) {
  /** Names a value in the command's arguments, such as "/args/2", or in the JSON that it has printed. */
  const pointer = text
    .max(1024)
    .regex(/^(?:\/(?:[^~]|~[01])*)?$/)
    .refine((value) => !/\/(?:__proto__|prototype|constructor)(?:\/|$)/.test(value));
  /** Only a page of the given site is shown, because the agent can choose what a command gets and prints. */
  const binding = object({
    from: z.enum(['invocation', 'result']),
    pointer,
    origin: gatewayOriginSchema,
  });
  /** Shows a page beside the task. Its address is either fixed or read. */
  const action = object({
    id: name,
    input: options({ url: text.max(8192).refine(isHttpsPage) }).optional(),
    bindings: options({ url: binding }).optional(),
  }).refine(({ input, bindings }) => Boolean(input?.url) !== Boolean(bindings?.url));
  return object({
    id: name,
    match: object({
      cli: name,
      /** The first words of the arguments. */
      commandPath: z.array(name).max(20).optional(),
      /** With "prefix", the rule also applies if another one names more words of the command. */
      mode: z.literal('prefix').optional(),
    }),
    phases: options({ after: z.array(action), failed: z.array(action) }),
  });
}

function isHttpsPage(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'https:' && !url.username && !url.password;
}

/** Builds the schema of the connectors that an organisation preinstalls. */
function buildPresetConnectorsSchema({ object, name, text }: SchemaKit) {
  const preset = object({
    serverName: name,
    marketIds: z.array(name).min(1),
    displayName: object({ default: text.min(1), zhHans: text.min(1), zhHant: text.min(1) }),
    iconUrl: z.url().optional(),
    platforms: z.array(z.enum(['darwin', 'win32', 'linux', 'openharmony'])).min(1),
  });
  return z.array(preset).superRefine((presets, context) => {
    const names = new Set<string>();
    for (const [index, { serverName }] of presets.entries()) {
      if (names.has(serverName)) {
        context.addIssue({
          code: 'custom',
          path: [index, 'serverName'],
          message: '预置连接器运行名必须唯一',
        });
      }
      names.add(serverName);
    }
  });
}

export function emptyStatePresentation() {
  return z.enum(['standard', 'legacy']);
}

/** Builds the schema that selects the announcement banner above a market. */
export function bannerPolicyShape({ options, text }: SchemaKit) {
  return options({
    activityRuleKey: text,
    nativeRuleKey: text,
    fallback: z.enum(['hidden', 'standard']),
  });
}
