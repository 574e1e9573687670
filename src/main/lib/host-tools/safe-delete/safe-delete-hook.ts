import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { getChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { HookFactory } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import { unlimitedHookSeconds } from '#main/lib/permissions/hooks/sdk-hooks.ts';
import { createDeleteSecurityEvent } from '#main/lib/security/deletes/delete-events.ts';
import type { SecurityEvent } from '#main/lib/security/records/security-events.ts';
import { recordSecurityProtection } from '#main/lib/security/records/security-records.ts';
import { isSecurityCenterEnabled } from '#main/lib/security/security-gate.ts';
import type { HookCallback, HookCallbackMatcher } from '#platform/agent-sdk/hooks.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { isPrivateFile } from '../sandbox/private-files.ts';
import { getSandbox } from '../sandbox/sandbox.ts';
import { authorizeBulkDelete, type BulkDeps, type Deletion } from './authorize-deletion.ts';
import { deletesFiles } from '../shell/delete-commands.ts';
import { describePaths } from './delete-protection.ts';
import { planShellDeletion } from './plan-shell-deletion.ts';

interface BulkHookDeps {
  /** Returns whether the agent may only delete to the trash, in which case the other hook refuses the command. */
  isProtected: () => boolean;
  getBulkProtection: () => BulkDeps;
  /** Returns the conversation and the folder in which its next command starts. */
  getCall: () => Promise<Omit<Deletion['call'], 'signal'>>;
}

const safeDeleteRequired =
  'SAFE_DELETE_REQUIRED: File deletion protection is enabled. Call host_safe_delete with explicit target ' +
  'paths to move files to the system Trash or Recycle Bin.';
const declined = 'Nothing was deleted: the user does not want it. Do not try another way.';

/**
 * Creates the hook that blocks shell deletions and points the agent to the safe delete tool. That tool could not find a
 * file that only the sandboxed command sees.
 */
export function createHostSafeDeleteHookFactory(
  isProtected: () => boolean,
  getSandboxPolicy = (subChatId: string, cwd: string) => getSandbox().getPolicy(subChatId, cwd),
): HookFactory {
  return ({ subChatId, cwd, executionEnv }) => {
    if (executionEnv === 'vm') return {};
    const hook = guardCommands(async (command) => {
      if (!isProtected()) return undefined;
      const { plan, paths } = readDeletion(command, cwd);
      if (plan.kind === 'resolved' && paths.length === 0 && !deletesFiles(command))
        return undefined;
      if (plan.kind === 'resolved' && paths.length > 0 && executionEnv === 'vzx') {
        const policy = getSandboxPolicy(subChatId, cwd);
        if (paths.every((file) => isPrivateFile(file, policy))) return undefined;
      }
      recordRefusal(await createDeleteSecurityEvent(paths, false, subChatId), paths);
      return safeDeleteRequired;
    });
    return { PreToolUse: [hook] };
  };
}

/** Creates the hook that asks before a command deletes many files, where commands may delete at all. */
export function createBulkDeleteHook({
  isProtected,
  getBulkProtection,
  getCall,
}: BulkHookDeps): HookCallbackMatcher {
  return guardCommands(async (command, signal) => {
    const bulk = getBulkProtection();
    if (isProtected() || bulk.getBulkThreshold() === undefined) return undefined;
    const call = { ...(await getCall()), signal };
    const { plan, paths } = readDeletion(command, call.cwd);
    if (plan.kind === 'unresolved') return plan.reason;
    if (paths.length === 0) return undefined;
    const securityEvent = await createDeleteSecurityEvent(paths, false, call.subChatId);
    const deletion = { call, targets: plan.targets, securityEvent, isPermanent: true };
    if ((await authorizeBulkDelete(deletion, bulk)) !== 'declined') return undefined;
    recordRefusal(securityEvent, paths);
    return declined;
  });
}

/** A hook that throws or times out lets the command run, so failures block and the wait has no real limit. */
function guardCommands(
  findRefusal: (command: string, signal: AbortSignal) => Promise<string | undefined>,
): HookCallbackMatcher {
  const scope = getChatIdentityScope();
  const hook: HookCallback = async ({ tool_input: input }, _toolUseId, { signal }) => {
    const check = () =>
      findRefusal(
        isRecord(input) && typeof input.command === 'string' ? input.command : '',
        signal,
      );
    const reason = await (scope ? runWithChatIdentityScope(scope, check) : check()).catch(
      errorMessage,
    );
    if (reason === undefined) return {};
    const denial = { permissionDecision: 'deny', permissionDecisionReason: reason } as const;
    return { continue: true, decision: 'block', reason, hookSpecificOutput: denial };
  };
  return { matcher: 'Bash|Shell', timeout: unlimitedHookSeconds, hooks: [hook] };
}

function readDeletion(command: string, cwd: string) {
  const plan = planShellDeletion(command, cwd, {
    homeDirectory: homedir(),
    platform: process.platform,
  });
  if (plan.kind === 'unresolved') return { plan, paths: [] };
  const targets = plan.targets.filter(
    ({ path, isUnexpected }) => !isUnexpected || existsSync(path),
  );
  return { plan: { ...plan, targets }, paths: targets.map(({ path }) => path) };
}

function recordRefusal(event: SecurityEvent, paths: string[]): void {
  if (isSecurityCenterEnabled())
    recordSecurityProtection(event, {
      source: 'shell',
      outcome: 'blocked',
      eventDetails: describePaths(paths),
    });
}
