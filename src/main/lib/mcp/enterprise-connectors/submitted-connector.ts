import type * as z from 'zod';
import type { ConnectorSubmission } from '#main/lib/extensions/enterprise/submissions/connector-submission.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { connectorSubmissionSchema } from '#shared/skills/enterprise-market.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';

/** Describes one of the user's remote connectors for the organisation. Secrets in its address are left out. */
export function readConnectorForSubmission(
  scope: LocalIdentityScope,
  draft: z.infer<typeof connectorSubmissionSchema>,
): ConnectorSubmission {
  const { serverName, displayName, displayNameCn, description, version } = draft;
  const record = getMcpRuntime().identityConnectorConfigOwner.byName(scope, serverName);
  if (record?.source !== 'custom' || !record.config.url) {
    throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
  }
  const { origin, pathname } = new URL(record.config.url);
  return {
    serverKey: record.name,
    url: origin + pathname,
    transport: record.config.type === 'sse' ? 'sse' : 'streamable_http',
    authType: record.config.authType ?? 'none',
    presentation: { name: displayName, description },
    displayNameCn,
    version,
  };
}
