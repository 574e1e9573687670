import * as z from 'zod';
import { POLICY_ENTRIES } from '../manifest/policy-entries.ts';
import { isHttpsOrigin, isPlainAddress } from '../urls.ts';
import { buildNkappsSchema } from './applications.ts';
import {
  bannerPolicyShape,
  buildConnectorsSchema,
  emptyStatePresentation,
  gatewayOriginSchema,
} from './connectors.ts';
import type { SchemaKit } from './kit.ts';
import { buildDesktopPromotionConfigSchema } from './promotion.ts';

export const cloudRecallSharePercentSchema = z.lazy(() => z.number().min(0).max(100));

/** Builds the schemas of the modules for skills, connectors, channels and other extensions. */
export function extensionModules(kit: SchemaKit) {
  const { options, text, flag, ids, visibility, sources } = kit;
  const banner = bannerPolicyShape(kit);
  const promotion = buildDesktopPromotionConfigSchema(kit);
  const promptsUrl = text.refine(
    (url) => url === '' || isPlainAddress(url, { path: true, query: true }),
    '品牌记忆 MT 地址须为空或不含凭据、片段的 HTTPS URL',
  );

  return {
    cloudTasks: () => buildCloudTasksSchema(kit),
    memory: () =>
      options({
        sources,
        policy: options({
          cloudEnabled: flag,
          cloudRecallSharePercent: cloudRecallSharePercentSchema,
          cloudRecallEnabled: flag,
          cloudReflectionEnabled: flag,
          promptStrategy: text,
        }),
      }),
    brandDna: () =>
      options({
        sources,
        memory: options({ promptsJsonUrl: promptsUrl, devPromptsJsonUrl: promptsUrl }),
      }),
    desktopPromotion: () =>
      options({
        policy: options({
          allowed: flag,
          bundledRollout: flag,
          test: promotion,
          production: promotion,
        }),
      }),
    flicko: () =>
      options({
        policy: options({
          enabled: flag,
          environment: z.enum(POLICY_ENTRIES['flicko.host'].environments),
          testTicketCookie: text.max(1024).regex(/^[^\r\n]*$/),
          /** The address of the partner's application. Without it, the canvas is not offered. */
          url: text.refine((url) => isPlainAddress(url, { path: true, query: true })),
        }),
      }),
    materialLibrary: () =>
      options({
        policy: options({
          /** The origin of the library. Without it, the library is not offered. */
          origin: text.refine(isHttpsOrigin),
        }),
      }),
    collaborationSpace: () => buildCollaborationSpaceSchema(kit),
    skills: () =>
      options({
        visibility,
        policy: options({
          enterpriseMarketImpl: text,
          enterpriseMarketEmptyStatePresentation: emptyStatePresentation(),
          builtinExcludedIds: ids,
          preserveListOnProfileRefresh: flag,
          showEnterpriseMediaGenerationSkill: flag,
          removeBuiltinFindSkills: flag,
          banner,
        }),
        sources,
      }),
    plugins: () =>
      options({
        visibility,
        policy: options({
          enterpriseMarketImpl: text,
          documentLinkImpl: text,
          enterpriseMarketEmptyStatePresentation: emptyStatePresentation(),
          forceAllowPersonalUpload: flag,
          banner,
        }),
        sources,
      }),
    connectors: () => buildConnectorsSchema(kit),
    marketplace: () =>
      options({
        policy: options({
          clientMarketApiSource: text,
          workbenchSource: text,
          enterpriseMarketTabFirst: flag,
        }),
        sources,
      }),
    nkapps: () => buildNkappsSchema(kit),
    imChannels: () => buildChannelsSchema(kit),
    cron: () =>
      options({
        policy: options({
          promptTemplatesSource: text,
          scopeJobsToProject: flag,
          admissionSourceStrategyId: text,
        }),
        sources,
      }),
  };
}

/** Each contract names the protocol version that the cloud back end speaks for one feature. */
function buildCloudTasksSchema({ options, text, flag, sources, sized }: SchemaKit) {
  const names = z.array(sized(1, 256)).max(100);
  return options({
    sources,
    policy: options({
      connectorClients: z.array(sized(1, 64)).min(1).max(20),
      connectorWriteContract: z.literal('hub-install-enabled-v1'),
      connectorWriteTargets: z.array(z.enum(['c', 'biz'])).max(2),
      connectorVisibilityByOrg: z
        .record(sized(1, 256), names)
        .refine((organizations) => Object.keys(organizations).length <= 100),
      schedulerContract: z.literal('scheduler-v1'),
      resourceContract: z.literal('skill-hub-v1'),
      builtinConnectorContract: z.literal('user-integrations-v1'),
      builtinConnectorExcludedKeys: names,
      resourceMentionContract: z.literal('resource-mentions-v1'),
      connectorPreparationContract: z.literal('required-connectors-v1'),
      outputContract: z.literal('duxo-output-v1'),
      attachmentContract: z.literal('duxo-personal-v1'),
      externalArtifactReferenceContract: z.literal('online-reference-v1'),
      directoryContract: z.literal('session-mgmt-v1'),
      enabled: flag,
      clientSource: text,
      agentId: text,
      mode: text,
    }),
  });
}

function buildCollaborationSpaceSchema({ options, text, flag, integer }: SchemaKit) {
  return options({
    policy: options({
      imConversationBinding: z.enum(
        POLICY_ENTRIES['collaborationSpace.imConversationBinding'].values,
      ),
      imSdk: options({
        enabled: flag,
        environment: z.enum(POLICY_ENTRIES['collaborationSpace.imSdk'].environments),
        gatewayNamespace: text.regex(/^[a-zA-Z0-9_.-]{1,128}$/),
        appKey: text.trim().min(1).max(2048),
        serverDedupRetentionMs: integer(1),
        operationRetryWindowMs: integer(0),
        maxInFlight: integer(1, 64),
      }),
    }),
  });
}

function buildChannelsSchema({
  options,
  text,
  flag,
  ids,
  strings,
  visibility,
  packagedOnly,
}: SchemaKit) {
  const origin = gatewayOriginSchema;
  const streamGateway = text.refine(
    (url) => isPlainAddress(url, { path: true }),
    '坦博 Stream 网关必须使用 HTTPS',
  );
  return options({
    visibility,
    sources: options({
      tambloGlobalRegistrationBaseUrl: origin,
      tambloGlobalRegistrationPreBaseUrl: origin,
      tambloGlobalApiBaseUrl: origin,
      tambloGlobalOapiBaseUrl: origin,
      tambloGlobalOpenPlatformUrl: origin,
      tambloGlobalPreApiBaseUrl: origin,
      tambloGlobalPreOapiBaseUrl: origin,
      tambloGlobalPreOpenPlatformUrl: origin,
      tambloGlobalStreamGatewayUrl: streamGateway,
      tambloGlobalPreStreamGatewayUrl: streamGateway,
    }),
    policy: options({
      allowed: strings,
      internationalTambloEnabled: flag,
      unhiddenChannels: packagedOnly(ids),
      gatewaySource: text,
      mediaAsFinalArtifact: flag,
      presentFilesToChannel: flag,
    }),
  });
}
