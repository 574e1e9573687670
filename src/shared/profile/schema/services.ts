import * as z from 'zod';
import { isPlainAddress } from '../urls.ts';
import { buildLocalInferenceDeviceAccessSchema } from './device-access.ts';
import type { SchemaKit } from './kit.ts';

export const HTTPDNS_CREDENTIAL_PROFILES = ['legacy', 'nuvikwork'] as const;

export const NETWORK_PROBE_TARGET_KINDS = [
  'runtime',
  'core-api',
  'content-api',
  'infer',
  'im-gateway',
  'download',
] as const;

const hostname = /^(?=.{1,253}$)(?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)+[a-z]{2,63}$/;

export type LocalInferenceSettings = z.output<ReturnType<typeof buildLocalInferenceSchema>>;

/** Builds the schemas of the modules that are read at start-up or bound to the signed-in identity. */
export function serviceModules(kit: SchemaKit) {
  const { options, object, text, name, flag, strings, integer } = kit;
  const { visibility, sources, never } = kit;
  const allowed = options({ allowed: strings });

  return {
    models: () =>
      options({
        policy: options({
          localInference: buildLocalInferenceSchema(kit),
          providers: allowed,
          catalogSource: text,
          catalog: options({
            hideBuiltin: flag,
            allowIds: strings,
            hideIds: strings,
            showZeroPriceFactor: flag,
            hidePriceFactor: flag,
            showByokInSettings: flag,
            identityCalibrationWaitMs: integer(0, 30_000),
            preserveOnEquivalentRefresh: flag,
            settingsEnabled: flag,
            visibilitySettingsEnabled: flag,
            enhancedPickerEnabled: flag,
            clearOnSuccessfulEmptyList: flag,
            requireAuthenticatedLiveRefresh: flag,
            torvaneLiteSubtaskFallback: flag,
            recoverUnavailableZezezIziModel: flag,
            legacyZezezIziSessionUseSdkCatalog: flag,
          }),
          byok: options({ forceAllowCustomModels: flag, allowedEndpoints: strings }),
        }),
      }),
    privacy: () => options({ policy: options({ disableImageRemoteUpload: flag }) }),
    artifacts: () =>
      options({
        policy: options({ requireWriteToolSuccess: flag, pruneMissingOnOpen: flag }),
      }),
    auth: () =>
      options({
        visibility,
        policy: options({
          methods: allowed,
          seatUnavailableDialogImpl: text,
          runtimeInvalidation: text,
          identitySwitchStrategy: text,
          premiumDirectLogin: flag,
          dnsFallbackForConfiguredOrigin: flag,
          premiumUseDefaultClientId: flag,
          premiumOAuthClientId: name,
        }),
        sources,
        localIdentityAuthorities: never,
        browserSessionBindings: never,
        browserLoginDeployments: never,
        developmentBrowserLoginOverrides: never,
        localIdentitySessionStrategies: never,
        localIdentityAuthorityStrategies: never,
      }),
    upgrade: () =>
      options({
        sources,
        policy: options({
          autoCheck: options({
            defaultIntervalSecs: integer(1),
            minIntervalSecs: integer(1),
            maxIntervalSecs: integer(1),
            loginInitialDelaySecs: integer(0),
            peakDelayStartHour: integer(0, 23),
            peakDelayEndHour: integer(0, 23),
            peakDelayStepSecs: integer(1),
          }),
          flow: text,
          autoCheckScheduler: text,
          dedicatedNotifyIntervalSecs: integer(1),
          dedicatedRevealInstallerButton: flag,
        }),
      }),
    assistant: () => options({ sources }),
    growth: () => options({ sources }),
    tracking: () =>
      options({
        policy: options({
          recruitmentWorkbenchId: text.regex(/^[a-zA-Z0-9._-]*$/),
          transport: text,
          aiTurnReporter: text,
        }),
        sources,
      }),
    rum: () => options({ policy: options({ provider: text }), sources }),
    telemetry: () => options({ policy: options({ otlpTransport: text }) }),
    content: () =>
      options({
        policy: options({ skillAnnouncementEnabled: flag, releaseNoteEnabled: flag }),
      }),
    security: () => options({ sources, policy: options({ localResourceGuard: text }) }),
    environmentPackages: () => options({ sources }),
    network: () =>
      options({
        policy: options({
          httpdnsEnabled: flag,
          httpdnsCredentialProfile: z.enum(HTTPDNS_CREDENTIAL_PROFILES),
          httpdnsHostnames: z.array(text.regex(hostname)),
          probeTargets: z.array(
            object({
              kind: z.enum(NETWORK_PROBE_TARGET_KINDS),
              url: z
                .url({ abort: true })
                .refine(
                  (url) => isPlainAddress(url, { http: true, path: true }),
                  '检测 URL 必须使用 HTTP(S)，且不能包含凭据、查询参数或片段',
                ),
              label: text.min(1).optional(),
              requireHttpSuccess: flag.optional(),
            }),
          ),
        }),
      }),
    system: () =>
      options({
        policy: options({ provisionWindowsGitBash: flag, preserveSessionOnUpdateRestart: flag }),
      }),
    embeddedApps: () =>
      options({
        policy: options({
          sessionRefresh: object({ id: name, params: z.record(text, z.unknown()).optional() }),
          trustedNativeEnabled: flag,
        }),
      }),
  };
}

function buildLocalInferenceSchema(kit: SchemaKit) {
  const { options, object, flag, sized, packagedOnly } = kit;
  const deviceAccess = buildLocalInferenceDeviceAccessSchema(kit);
  return options({
    productStrategies: z.array(sized(1, 64)).max(8),
    intelOpenvino: options({
      device: z.enum(['GPU', 'CPU']),
      deviceAccess,
      devValidation: object({
        minimumWindowsBuild: z.literal(19_045),
        dataDirectory: sized(4, 512),
        executionMode: z.literal('cpu-gpu').optional(),
      }),
    }),
    modelId: sized(1, 120),
    backend: sized(1, 32),
    bundledIntelVulkanRuntime: flag,
    // The runtime is a program, and these say where it comes from and which folder it replaces.
    runtimeUpdateManifestUrl: packagedOnly(sized(0, 2048)),
    dataDirectory: packagedOnly(sized(4, 512)),
    deviceAccess,
  });
}
