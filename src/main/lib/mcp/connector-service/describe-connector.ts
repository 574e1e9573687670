import { sha256Hex } from '#main/lib/system/digest.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';

/** Describes what an installed connector runs. Only what the user has typed themselves is not repeated. */
export function describeConnector(
  { config, typedValues = [] }: Pick<ConnectorRecord, 'config' | 'typedValues'>,
  t: PageTranslator,
): Pick<ApprovalDescription, 'subject' | 'details'> {
  const parameters = Object.values(config._parameters ?? {});
  return describeServer(
    config,
    t,
    (value) => parameters.includes(value) || typedValues.includes(sha256Hex(value)),
  );
}
