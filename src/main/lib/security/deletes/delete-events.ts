import { lstatSync } from 'node:fs';
import { countDeleteImpact } from '#main/lib/system/delete-impact.ts';
import {
  type ApprovalClassification,
  createSecurityEvent,
  type SecurityEvent,
} from '../records/security-events.ts';
import { isSensitiveSecurityTarget, isSystemSecurityTarget } from '../records/security-targets.ts';
import { isSecurityCenterEnabled } from '../security-gate.ts';
import { resolveGlobalProtection } from '../security-settings.ts';

type ObjectType = 'file' | 'directory' | 'unknown';

const categories = {
  file: 'file_deletion',
  directory: 'directory_deletion',
  unknown: 'file_delete',
};

/** Assesses a deletion before it happens. Without a threshold, nothing is counted. */
export async function createDeleteSecurityEvent(
  paths: readonly string[],
  recoverable: boolean,
  subChatId: string,
  threshold = isSecurityCenterEnabled() ? resolveGlobalProtection().bulkDeleteThreshold : undefined,
): Promise<SecurityEvent> {
  let scopeKnown = paths.length > 0;
  let sensitive = paths.some(isSensitiveSecurityTarget);
  let exceedsThreshold = false;
  if (threshold !== undefined) {
    const targets = paths.map((path) => ({ path, recursive: true }));
    const noteEntry = (entry: string): void => {
      sensitive ||= isSensitiveSecurityTarget(entry);
    };
    const impact = await countDeleteImpact(targets, threshold + 1, undefined, noteEntry).catch(
      () => undefined,
    );
    exceedsThreshold = impact !== undefined && impact.count > threshold;
    scopeKnown &&= impact?.truncated === false;
  }
  const systemMutation = paths.some(isSystemSecurityTarget);
  return createSecurityEvent(
    {
      operation: 'delete',
      targets: paths,
      recoverable,
      scopeKnown,
      exceedsThreshold,
      sensitive,
      systemMutation,
    },
    { subChatId },
  );
}

export function describeSecurityApprovalDeletion(
  paths: readonly string[],
  {
    objectType,
    inspectHostTargets,
  }: { objectType?: ObjectType; inspectHostTargets?: boolean } = {},
): ApprovalClassification {
  const given = paths.length === 1 ? objectType : undefined;
  const operations = [...new Set(paths)].map((summary) => ({
    category: categories[given ?? (inspectHostTargets ? readObjectType(summary) : 'unknown')],
    summary,
  }));
  const [category = categories.unknown, ...others] = new Set(
    operations.map((operation) => operation.category),
  );
  return {
    category: others.length === 0 ? category : categories.unknown,
    summary: paths.join('\n'),
    ...(operations.length > 1 && { operations }),
  };
}

function readObjectType(path: string): ObjectType {
  try {
    return lstatSync(path).isDirectory() ? 'directory' : 'file';
  } catch {
    return 'unknown';
  }
}
