import { countDeleteImpact } from '#main/lib/system/delete-impact.ts';
import type { SecurityEvent } from '#main/lib/security/records/security-events.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';

export interface Deletion {
  call: Pick<HostToolCall, 'subChatId' | 'cwd' | 'approvals' | 'signal'>;
  targets: readonly { path: string; recursive: boolean }[];
  securityEvent: SecurityEvent;
  /** Set if the files do not go to the trash. */
  isPermanent?: boolean;
}

/** Describes a deletion so large that it needs confirmation in every permission mode. */
export interface BulkDeletion extends Omit<Deletion, 'targets'> {
  paths: string[];
  /** This is a lower bound, because counting stops soon after the threshold. */
  count: number;
}

export interface BulkDeps {
  /** Resolves to false if the user declines or cannot be asked. */
  confirmBulkDeletion: (deletion: BulkDeletion) => Promise<boolean>;
  /** Returns undefined if no confirmation is needed. */
  getBulkThreshold: () => number | undefined;
}

interface SandboxDeps extends BulkDeps {
  authorizeExactTargets: (paths: string[], deletion: Deletion) => Promise<boolean>;
}

/** Asks the user if the deletion exceeds the threshold. */
export async function authorizeBulkDelete(
  { targets, ...deletion }: Deletion,
  deps: BulkDeps,
): Promise<'not-needed' | 'approved' | 'declined'> {
  const threshold = deps.getBulkThreshold();
  if (threshold === undefined) return 'not-needed';
  // Counting continues well past the threshold, so that the confirmation shows the scale.
  const { count } = await countDeleteImpact(targets, threshold + 1000, deletion.call.signal);
  if (count <= threshold) return 'not-needed';
  const paths = targets.map(({ path }) => path);
  return (await deps.confirmBulkDeletion({ ...deletion, paths, count })) ? 'approved' : 'declined';
}

/** Decides on a deletion in a sandboxed turn. `exactTargets` need their own approval, however few they are. */
export async function authorizeVzxSafeDelete(
  deletion: Deletion,
  exactTargets: string[],
  deps: SandboxDeps,
): Promise<boolean> {
  const bulk = await authorizeBulkDelete(deletion, deps);
  if (deletion.call.signal.aborted) return false;
  if (bulk !== 'not-needed') return bulk === 'approved';
  return exactTargets.length === 0 || deps.authorizeExactTargets(exactTargets, deletion);
}
