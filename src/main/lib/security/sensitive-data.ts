import path from 'node:path';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SensitiveInspector } from './checks/inspector.ts';
import { type CheckedMessage, type Sender, SubmissionChecks } from './checks/submission-checks.ts';
import { ToolChecks } from './checks/tool-checks.ts';
import { SensitiveDetectorProcess } from './detector/detector-process.ts';
import { SensitiveRules } from './detector/sensitive-rules.ts';
import { recordSecurityProtection } from './records/security-records.ts';
import { isSecurityCenterEnabled } from './security-gate.ts';
import { readDetectionPolicy, resolveGlobalProtection } from './security-settings.ts';
import { sensitiveCredentialVault as vault } from './vault/vault.ts';

let services: ReturnType<typeof createServices> | undefined;

export function getSensitiveData(): ReturnType<typeof createServices> {
  services ??= createServices();
  return services;
}

function createServices() {
  const log = createCategoryLogger('SensitiveData');
  const detector = new SensitiveDetectorProcess({
    rules: new SensitiveRules({
      readPolicy: readDetectionPolicy,
      getGeneration: () => AppProfile.runtimeGeneration,
    }),
    ruleDirectory: path.join(getDeviceUserDataDir(), 'data', 'sensitive-rules'),
    programPath: path.join(applicationDirectory(), 'dist/main/detector-worker.js'),
    runProgram,
    now: Date.now,
    log,
  });
  const inspector = new SensitiveInspector({
    detector,
    vault,
    getDefaultAction: () => readDetectionPolicy().defaultAction || 'prompt',
    record: recordSecurityProtection,
  });
  return {
    detector,
    inspector,
    submissions: new SubmissionChecks({ inspector, vault, tracking: trackingService, log }),
    tools: new ToolChecks({
      inspector,
      vault,
      isCenterEnabled: isSecurityCenterEnabled,
      isDetectionEnabled,
    }),
  };
}

export function isDetectionEnabled(): boolean {
  return isSecurityCenterEnabled() && resolveGlobalProtection().sensitiveDataDetectionEnabled;
}

/** Calls `proceed` with the message as it may be stored. Throws if the message is refused or cancelled. */
export async function submitWithSensitiveCheck<Message extends CheckedMessage, Result>(
  message: Message,
  sender: Sender,
  proceed: (message: Message) => Promise<Result>,
): Promise<Result> {
  return proceed(
    isDetectionEnabled() ? await getSensitiveData().submissions.check(message, sender) : message,
  );
}

/** Runs a tool call of a turn under the protection of its conversation's secrets. */
export function runProtectedToolCall<Input extends Record<string, unknown>, Result>(
  call: {
    turn: Pick<GuardedTurn, 'subChatId' | 'identityScope' | 'policy'>;
    input: Input;
    signal: AbortSignal;
    restoresInput: boolean;
  },
  run: (input: Input) => Promise<Result>,
): Promise<Result> {
  const { turn, input, signal, restoresInput } = call;
  if (!isSecurityCenterEnabled()) return run(input);
  const { subChatId, identityScope, policy } = turn;
  const context = {
    identityScope,
    signal,
    restoresInput,
    canAsk: policy.approvals.answeredBy === 'window',
  };
  return runWithChatIdentityScope(identityScope, () =>
    getSensitiveData().tools.executeWithSensitiveCredentials(input, subChatId, run, context),
  );
}
