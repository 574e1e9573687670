import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { redactServerConfig } from '../servers/sanitize-error.ts';

type ApprovalSource = 'manual_config' | 'market' | 'enterprise';

/**
 * Asks the organisation to approve a connector, if its profile demands that for connectors that users add by hand.
 * Throws if the organisation refuses.
 */
export async function approveConnector(
  approvals: Pick<ClientApprovals, 'approveConnector'>,
  connector: { name: string; config: StoredServerConfig; source: ApprovalSource; kind?: string },
): Promise<void> {
  const { name, config, source, kind = 'mcp' } = connector;
  const redacted = redactServerConfig(config);
  await approvals.approveConnector({
    name,
    kind,
    source: resolveApprovalSource(source, config),
    config: redacted,
    redactedFields: listRedactedFields(config, redacted),
    digest: sha256Hex(JSON.stringify(config)),
  });
}

/**
 * Connectors of a market and of the organisation have been reviewed, whoever writes them. Only the application sets
 * `_source`, while an embedded page may name any `_installSource`.
 */
function resolveApprovalSource(
  source: ApprovalSource,
  { _source }: StoredServerConfig,
): ApprovalSource {
  return _source ?? source;
}

/** Names the fields whose values the organisation does not see, for example "headers.Authorization". */
function listRedactedFields(config: StoredServerConfig, redacted: StoredServerConfig): string[] {
  const visible = new Set(Object.keys(redacted));
  const hidden = Object.keys(config).filter((name) => !visible.has(name));
  const values = (['headers', 'env'] as const).flatMap((field) =>
    Object.keys(config[field] ?? {}).map((name) => `${field}.${name}`),
  );
  const hasHiddenArguments = config.args?.some((value, index) => value !== redacted.args?.[index]);
  const hasQuery = config.url !== undefined && config.url !== redacted.url;
  return [
    ...hidden,
    ...values,
    ...(hasHiddenArguments ? ['args'] : []),
    ...(hasQuery ? ['url'] : []),
  ].toSorted();
}
