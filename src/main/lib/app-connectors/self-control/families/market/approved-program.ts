import {
  type CapabilityRequest,
  type CapabilityResult,
  type ChangeDescription,
  type ChangeRequest,
  fail,
} from '#main/lib/capabilities/capability.ts';
import { describeConnector } from '#main/lib/mcp/connector-service/describe-connector.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';

/** Says which connector would change. Before it is switched on, the user sees what it runs. */
export function describeInstalled(
  record: ConnectorRecord,
  { action, params }: ChangeRequest,
  t: PageTranslator,
): ChangeDescription {
  const { displayName: name, configRevision } = record;
  if (action !== 'enable') return { name };
  return { name, ...describeConnector(record, t), params: { ...params, configRevision } };
}

/** Refuses to switch on another program than the one that the user has seen. */
export function refuseUnseen(
  { name, configRevision }: ConnectorRecord,
  { params }: Pick<CapabilityRequest, 'params'>,
): CapabilityResult | undefined {
  return configRevision === params?.configRevision ? undefined : failUnseen(name);
}

export function failUnseen(name: string): CapabilityResult {
  return fail(`"${name}" was changed while the user was asked. Nothing was done.`);
}
