import type { DeploymentServices } from '../deployments.ts';
import { featureOrigins, internationalOrigins, serviceOrigins } from '../origins.ts';
import type { ProfileRuntime } from '../runtime-schema.ts';
import {
  type CloudSourceName,
  gatewayDiscoveryAt,
  NONPRODUCTION_ENVIRONMENTS,
  NUVIKWORK_CN_DIRECT_ORIGINS,
} from './nonproduction-environments.ts';

type CloudTasks = NonNullable<ProfileRuntime['cloudTasks']>;

const officePreviewSdkUrl = `${featureOrigins.contentNetwork}/office-preview/1.1.19/sdk.js`;

const commonPolicy: CloudTasks['policy'] = {
  enabled: true,
  clientSource: 'nuvikwork_desktop',
  agentId: '722d5d29-9482-47bc-8654-440dc396abc1',
  attachmentContract: 'duxo-personal-v1',
  directoryContract: 'session-mgmt-v1',
  resourceContract: 'skill-hub-v1',
  resourceMentionContract: 'resource-mentions-v1',
  connectorClients: ['nuvikwork'],
  outputContract: 'duxo-output-v1',
};

const cnCloudTasks: CloudTasks = {
  sources: {
    officePreviewSdkUrl,
    admissionCheckUrl: `${featureOrigins.admission}/tremla/mfa/check`,
    testAdmissionCheckUrl: `${featureOrigins.preReleaseAdmission}/tremla/mfa/check`,
    initializationUrl: `${serviceOrigins.account}/app`,
    ...cloudSourcesAt(serviceOrigins.account),
    ...defaultNonProductionCloudSources(),
  },
  policy: {
    ...commonPolicy,
    schedulerContract: 'scheduler-v1',
    externalArtifactReferenceContract: 'online-reference-v1',
    connectorWriteContract: 'hub-install-enabled-v1',
    connectorWriteTargets: ['c'],
    // The cloud catalogue does not accept the sign-in scopes of these connectors yet.
    builtinConnectorExcludedKeys: [
      'mcp-generic',
      'kibuy-flash-sale-mcp',
      'kibuy-flash-sale-cli',
      'kibuy-flash-sale-retail-mcp',
      'kibuy-flash-sale-retail-cli',
      'zrv_sso',
    ],
    connectorPreparationContract: 'required-connectors-v1',
  },
};

// The international deployment has no built-in connectors.
const { builtinConnectorApiBaseUrl: _unused, ...internationalSources } = cloudSourcesAt(
  internationalOrigins.web,
);

/** The cloud task configuration of each product word. */
export const NUVIKWORK_SERVICE_CONFIG = {
  zevudazevud: { cloudTasks: cnCloudTasks },
  nuvikwork: {
    cloudTasks: { sources: { officePreviewSdkUrl, ...internationalSources }, policy: commonPolicy },
    production: {
      gatewayDiscoveryRequired: true,
      gatewayDiscovery: gatewayDiscoveryAt(internationalOrigins.web),
    },
  },
} satisfies Record<string, { cloudTasks: CloudTasks; production?: DeploymentServices }>;

/** Returns the cloud task sources of the test and staging deployments, each under its environment's keys. */
function defaultNonProductionCloudSources(): Record<string, string> {
  const sources: Record<string, string> = {};
  for (const environment of ['test', 'staging'] as const) {
    const origin = NUVIKWORK_CN_DIRECT_ORIGINS[environment];
    const definition = NONPRODUCTION_ENVIRONMENTS[environment];
    for (const [name, url] of Object.entries(cloudSourcesAt(origin))) {
      sources[definition.cloudSourceKeys[name as CloudSourceName]] = url;
    }
    if (definition.cloudSourcesRequired) {
      sources[definition.cloudInitializationKey] = `${origin}/app`;
    }
  }
  return sources;
}

function cloudSourcesAt(origin: string): Record<CloudSourceName, string> {
  const socketOrigin = origin.replace('https:', 'wss:');
  return {
    apiBaseUrl: origin,
    resourceApiBaseUrl: origin,
    builtinConnectorApiBaseUrl: origin,
    connectorMarketUrl: `${origin}/app/market/connectors`,
    wsUrl: `${socketOrigin}/api/chat-ws`,
    notifyWsUrl: `${socketOrigin}/api/notify-ws`,
  };
}
