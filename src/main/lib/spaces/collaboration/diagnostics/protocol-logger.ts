import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  normalizeStatus,
  projectCollaborationDiagnosticIds,
} from '#main/lib/observability/collaboration/normalize.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface ProtocolLogger extends CategoryLogger {
  /** Records a step of the protocol, such as "channel.repair.failed". Never throws. */
  record: (event: string, fields?: Readonly<Record<string, unknown>>) => void;
}

const warningWords = ['failed', 'rejected', 'withheld'];

/**
 * Creates a logger of the collaboration's protocol. Its records have no texts, which could identify somebody or quote them.
 * `report` also receives each record.
 */
export function createCollaborationProtocolLogger(
  category: string,
  report?: (event: string, fields: Readonly<Record<string, unknown>>) => void,
  log: CategoryLogger = createCategoryLogger(category),
): ProtocolLogger {
  return {
    debug: (message, data) => log.debug(message, data),
    info: (message, data) => log.info(message, data),
    warn: (message, data) => log.warn(message, data),
    error: (message, data) => log.error(message, data),
    record(event, fields = {}) {
      try {
        const safe = sanitize(fields);
        const { executionUncertain, upstreamStatus } = fields;
        const isWarning =
          warningWords.some((word) => event.includes(word)) ||
          executionUncertain === true ||
          (typeof upstreamStatus === 'number' && upstreamStatus >= 400);
        log[isWarning ? 'warn' : 'info'](event, safe);
        report?.(event, safe);
      } catch {
        // A record must not stop what it describes.
      }
    },
  };
}

/** Keeps flags, numbers, the names of states, and ids that mean nothing elsewhere. */
function sanitize(fields: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const words = normalizeStatus(fields);
  const hashes = Object.entries(fields).filter(
    ([name, value]) => name.endsWith('Hash') && /^[\da-f-]{32,64}$/.test(String(value)),
  );
  return {
    ...(isRecord(words) && words),
    ...Object.fromEntries(hashes),
    ...projectCollaborationDiagnosticIds(fields),
  };
}
