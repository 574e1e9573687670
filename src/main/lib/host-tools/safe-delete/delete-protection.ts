import { t } from '#main/lib/desktop/language.ts';
import { reviewAccessRequest } from '#main/lib/permissions/auto-review/auto-review.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { confirmBulkDeletion } from '#main/lib/permissions/permissions.ts';
import { createDeleteSecurityEvent } from '#main/lib/security/deletes/delete-events.ts';
import { askWithSecurityEvent } from '#main/lib/security/records/approval-audit.ts';
import { recordSecurityProtection } from '#main/lib/security/records/security-records.ts';
import {
  isSensitiveSecurityTarget,
  isSystemSecurityTarget,
} from '#main/lib/security/records/security-targets.ts';
import {
  getSecurityCenterSettings,
  getVzxSecurityProtectionPolicy,
} from '#main/lib/security/security-settings.ts';
import { redactProtectedSecrets } from '#main/lib/security/vault/vault.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { approvedDeletions } from './approved-deletions.ts';
import {
  authorizeBulkDelete,
  authorizeVzxSafeDelete,
  type BulkDeps,
  type Deletion,
} from './authorize-deletion.ts';
import type { DeletionVerdict } from './safe-delete-tool.ts';

const maxRecordedPaths = 20;

export function getBulkProtection(isSandboxed: boolean): BulkDeps {
  return {
    getBulkThreshold() {
      const settings = isSandboxed
        ? getVzxSecurityProtectionPolicy('vzx')
        : getSecurityCenterSettings();
      return settings.bulkDeleteProtectionEnabled ? settings.bulkDeleteThreshold : undefined;
    },
    confirmBulkDeletion: ({ securityEvent, ...deletion }) =>
      askWithSecurityEvent(securityEvent, () =>
        confirmBulkDeletion({ ...deletion, toolUseId: securityEvent.id }),
      ),
  };
}

/** Decides on a call of the safe delete tool, and records what becomes of it. */
export async function authorizeSafeDelete(
  paths: string[],
  call: HostToolCall,
): Promise<DeletionVerdict> {
  const securityEvent = await createDeleteSecurityEvent(paths, true, call.subChatId);
  const deletion = {
    call,
    securityEvent,
    targets: paths.map((path) => ({ path, recursive: true })),
  };
  const isAllowed =
    approvedDeletions.take(call.subChatId, paths) ||
    (call.visibility.executionEnv === 'vzx'
      ? await authorizeInSandbox(deletion, paths)
      : (await authorizeBulkDelete(deletion, getBulkProtection(false))) !== 'declined');
  const record = (outcome: 'blocked' | 'trashed', affected: string[]): void =>
    recordSecurityProtection(securityEvent, {
      source: 'safe_delete',
      outcome,
      eventDetails: describePaths(affected),
    });
  if (!isAllowed) record('blocked', paths);
  return { isAllowed, onDeleted: (deleted) => record('trashed', deleted) };
}

export function describePaths(paths: readonly string[]): string {
  return redactProtectedSecrets(paths.slice(0, maxRecordedPaths).join('\n'));
}

function authorizeInSandbox(deletion: Deletion, paths: string[]): Promise<boolean> {
  const exactTargets = paths.filter(
    (path) => isSensitiveSecurityTarget(path) || isSystemSecurityTarget(path),
  );
  return authorizeVzxSafeDelete(deletion, exactTargets, {
    ...getBulkProtection(true),
    authorizeExactTargets,
  });
}

async function authorizeExactTargets(
  paths: string[],
  { call, securityEvent }: Deletion,
): Promise<boolean> {
  const { subChatId, approvals, signal } = call;
  const request = { subChatId, toolName: safeDeleteToolName };
  const description = { title: t('securityCenter.deletion.confirm'), subject: paths.join('\n') };
  const ask = (details: ApprovalDescription) =>
    runtimeInteractionCoordinator.ask(
      {
        ...request,
        kind: 'confirmation',
        interactionId: securityEvent.id,
        toolInput: { paths },
        surfaceDetails: details,
        approvals,
      },
      signal,
    );
  const { approved } = await askWithSecurityEvent(securityEvent, () =>
    reviewAccessRequest({ ...request, input: { paths }, description }, ask, signal),
  );
  return approved;
}
