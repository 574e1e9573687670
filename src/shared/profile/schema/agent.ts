import * as z from 'zod';
import { SECURITY_POLICY_DSL_VERSION } from '../security-policy.ts';
import { buildAgentExecutionModesSchema } from './execution-modes.ts';
import { buildProfileHttpHooksSchema } from './hooks.ts';
import type { SchemaKit } from './kit.ts';

export const AGENT_RUNTIME_SERVICES = ['managed-maas', 'zezezizi'] as const;

const second = 1000;
const minute = 60 * second;
const day = 24 * 60 * minute;
const week = 7 * day;
const kibibyte = 1024;
const mebibyte = 1024 * kibibyte;

export function buildAgentSchema(kit: SchemaKit) {
  const { options, object, text, flag, integer } = kit;

  const standardMcpApp = object({
    serverName: text.regex(/^[^\s*]{1,256}$/),
    resourceUri: text.max(2048).regex(/^ui:\/\/[^\s*]+$/),
  });

  return options({
    awarenessSinkConfig: buildAwarenessSinkConfigSchema(kit),
    policy: options({
      executionModes: buildAgentExecutionModesSchema(kit),
      standardMcpApps: z.array(standardMcpApp).max(256),
      messageSteeringEnabled: flag,
      hooksRuntime: text,
      processChainCleanup: text,
      hookContextHeadersEnabled: flag,
      queueOriginalFileNames: flag,
      modelGatewayRoute: text,
      harnessMultiCliUseProfile: flag,
      harnessMultiCliEnabled: flag,
      runtimeServices: z.enum(AGENT_RUNTIME_SERVICES),
      apiErrorDetailsEnabled: flag,
      vzxStrictReadControl: flag,
      vzxHostShellEscalation: flag,
      vzxHostProgramRouting: flag,
      globalProtection: options({
        sensitiveDataDetection: z.union([flag, buildSensitiveDataDetectionSchema(kit)]),
        fileDeleteProtection: flag,
        bulkDeleteProtection: flag,
        bulkDeleteThreshold: integer(1, 50_000),
      }),
      // A profile cannot choose the virtual machine, because only the device knows whether one is ready.
      sandboxExecutionEnvironment: z.enum(['local', 'vzx']),
      remoteControlDisabled: flag,
      autoReviewDeadlineMs: integer(1, 300_000),
      autoReviewTimeoutPolicy: z.enum(['allow', 'deny']),
      autoReviewFailurePolicy: z.enum(['allow_turn', 'legacy']),
      autoReviewModel: text,
      autoReviewTriggerStrategy: z.enum(['all_actions', 'on_request']),
      autoReviewStatusDelayMs: integer(0, 10_000),
      autoReviewRulesEnabled: flag,
      autoReviewPreparationEnabled: flag,
      autoReviewMaxConcurrentReviews: integer(1, 16),
      autoReviewContextWindow: integer(8192),
      securityPolicy: buildSecurityPolicySchema(kit),
      nativeTrace: buildNativeTraceSchema(kit),
      // This decides who is billed, so an unknown value is never replaced by a default.
      mediaGenerationGateway: z.enum(['openapi-v1', 'maas-v1']),
      mediaGenerationModels: options({
        image: z.enum(['image-model-a', 'image-model-b']),
        video: z.enum(['video-model-a', 'video-model-b']),
        music: z.literal('music-model-a'),
      }),
      desktopSessionReportEnabled: flag,
      crashAutoReportEnabled: flag,
    }),
    hooks: buildProfileHttpHooksSchema(kit),
    modelGateway: buildAgentModelGatewaySchema(kit),
  });
}

/** Builds the schema of the scores that decide when finished turns are reviewed for memories. */
export function buildAwarenessSinkConfigSchema({ options, flag, integer, integers }: SchemaKit) {
  const most = Number.MAX_SAFE_INTEGER;
  return options({
    schemaVersion: z.literal(1),
    overrideEnabled: flag,
    sinkEnabled: flag,
    memoryEnabled: flag,
    scoring: integers({
      reviewThreshold: [0, most],
      textLengthUnit: [1, most],
      textLengthCap: [0, most],
      toolCountUnit: [1, most],
      toolCountCap: [0, most],
      toolDiversityThreshold: [1, most],
      toolDiversityCap: [0, most],
      turnScore: [0, most],
    }),
    skillReviewIntervalMs: integer(0),
  });
}

function buildSensitiveDataDetectionSchema({ options, flag, integer, sized }: SchemaKit) {
  const rule = z.strictObject({
    name: sized(1, 128).regex(/^[A-Za-z0-9][A-Za-z0-9._:@-]*$/),
    description: sized(0, 512).optional(),
    pattern: sized(1, 1024).optional(),
    action: z.enum(['prompt', 'deny', 'replace']).optional(),
    path: sized(1, 1024).optional(),
    keywords: z.array(sized(1, 256)).max(32).optional(),
    filter: sized(0, 4096).optional(),
    secretGroup: integer(0, 32).optional(),
    skipReport: flag.optional(),
    required: z
      .array(z.strictObject({ name: sized(1, 128), withinLines: integer(0, 1000).optional() }))
      .max(32)
      .optional(),
    tags: z.array(sized(0, 128)).max(32).optional(),
    supportsEncryption: flag.optional(),
    format: sized(1, 64).optional(),
  });
  return options({
    enabled: flag,
    // The empty text means that the server has not set a value.
    defaultAction: z.enum(['', 'prompt', 'deny', 'replace']),
    prefilter: sized(0, 65_536),
    filter: sized(0, 65_536),
    rules: z.array(rule).max(1024),
  }).superRefine(({ enabled, rules }, context) => {
    if (enabled !== false && rules?.length === 0) {
      context.addIssue({
        code: 'custom',
        path: ['rules'],
        message: 'sensitive data rules cannot be empty when detection is enabled',
      });
    }
    const names = new Set<string>();
    for (const [index, { name }] of rules?.entries() ?? []) {
      if (names.has(name)) {
        context.addIssue({
          code: 'custom',
          path: ['rules', index, 'name'],
          message: `duplicate sensitive data rule name: ${name}`,
        });
      }
      names.add(name);
    }
  });
}

/** Builds the schema of the approval modes' documents. Each replaces the built-in one as a whole. */
function buildSecurityPolicySchema({ flag, text }: SchemaKit) {
  const document = z.object({
    enabled: flag,
    dslVersion: z.literal(SECURITY_POLICY_DSL_VERSION).optional(),
    rules: text.optional(),
  });
  return z.object({
    modes: z
      .object({
        // Every restricted mode falls back to manual approval, so it cannot be disabled.
        requestApproval: document.extend({ enabled: z.literal(true) }).optional(),
        autoReview: document.optional(),
        fullAccess: document.optional(),
      })
      .optional(),
  });
}

function buildNativeTraceSchema({ options, flag, integer, integers }: SchemaKit) {
  return options({
    enabled: flag,
    schemaVersion: z.union([z.literal(1), z.literal(2)]),
    captureMode: z.enum(['metadata', 'diagnostic']),
    retry: integers({
      maxAttempts: [1, 3],
      maxElapsedMs: [second, day],
      initialDelayMs: [second, minute],
      maxDelayMs: [second, 5 * minute],
      failureThreshold: [1, 10],
      cooldownMs: [second, 5 * minute],
    }),
    journal: options({
      maxBytes: integer(kibibyte, 512 * mebibyte),
      exceptionReserveBytes: integer(0, 128 * mebibyte),
      maxTurnBytes: integer(kibibyte, 64 * mebibyte),
      maxRecords: integer(1, 16_384),
      retentionMs: integer(second, week),
      acceptedRetentionMs: integer(second, week),
      reclaimThresholdRatio: z.number().min(0.5).max(0.95),
      indexLogMaxBytes: integer(kibibyte, 2 * mebibyte),
    }),
    ledger: integers({
      maxBytes: [kibibyte, 1024 * mebibyte],
      maxRecords: [1, 1_000_000],
      pruneIntervalMs: [minute, week],
      maxPendingFacts: [1, 4096],
      maxPendingBytes: [4 * kibibyte, 64 * mebibyte],
    }),
    export: integers({
      timeoutMs: [second, 5 * second],
      batchDelayMs: [100, 30 * second],
      maxQueueSize: [2, 4096],
      maxBatchSize: [1, 1024],
      maxOwnedTraces: [1, 4096],
      maxDeliveryNodes: [1, 256],
    }),
    categories: z
      .array(z.enum(['llm', 'tool', 'execute', 'wait', 'hook', 'subagent', 'step']))
      .max(7),
    maxRequestBytes: integer(kibibyte, 8 * mebibyte),
    maxTraceBytes: integer(kibibyte, 8 * mebibyte),
    maxTotalBytes: integer(kibibyte, 64 * mebibyte),
    maxNodesPerTrace: integer(1, 8192),
    maxTurns: integer(1, 512),
    maxProcesses: integer(1, 128),
    maxDepth: integer(1, 128),
    lateWindowMs: integer(second, 5 * minute),
    maxTurnAgeMs: integer(second, day),
    exportIntervalMs: integer(100, 30 * second),
  });
}

function buildAgentModelGatewaySchema({ options, text }: SchemaKit) {
  return options({
    caCertPem: text
      .max(64 * kibibyte)
      .regex(
        /-----BEGIN CERTIFICATE-----[^]+?-----END CERTIFICATE-----/,
        'caCertPem 必须包含至少一个 PEM 证书块',
      ),
  });
}
