import * as z from 'zod';
import type {
  CliInstanceInput,
  CliServerConfig,
} from '#main/lib/mcp/connector-service/cli/cli-config.ts';
import { parseHttpPolicy } from '#main/lib/mcp/connector-service/cli/http-policy.ts';

const texts = z.array(z.string()).default([]);

/** The `cli` field of a connector whose market publishes a command-line tool. */
const publishedToolSchema = z.object({
  command: z.string().min(1),
  artifact: z.string().nullish(),
  content_hash: z.string().nullish(),
  /** The archives by platform. */
  artifacts: z.record(z.string(), z.unknown()).nullish(),
  execution_contract: z
    .object({
      source_identity: z.string().optional(),
      allowed_target_origins: texts,
      allowed_target_path_prefixes: texts,
    })
    .prefault({}),
});

/** Returns undefined unless the market describes a tool, and limits the requests of one that has a server. */
export function buildToolConfig({
  serverName,
  executionMode,
  cli,
  gatewayHttpConfig,
  gatewayUpstreamUrl,
  gatewayUrl,
}: CliInstanceInput): CliServerConfig | undefined {
  const { data: tool } = publishedToolSchema.safeParse(cli);
  if (!tool) return undefined;
  const server = gatewayUpstreamUrl ?? gatewayUrl;
  const isProxied = executionMode === 'managed_http_proxy' && server !== undefined;
  const httpPolicy = isProxied ? parseHttpPolicy(gatewayHttpConfig, server) : undefined;
  if (httpPolicy === null) return undefined;
  const { command, artifact, content_hash: contentHash, artifacts } = tool;
  const { execution_contract: contract } = tool;
  const config = {
    serverName,
    executionMode,
    command,
    sourceIdentity: contract.source_identity ?? command,
    allowedTargetOrigins: contract.allowed_target_origins,
    allowedTargetPathPrefixes: contract.allowed_target_path_prefixes,
    ...(httpPolicy && { httpPolicy }),
    // The bundle store reads these.
    contentHash,
    artifact,
    artifacts,
  };
  return config;
}
