import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import * as z from 'zod';
import type { PermissionModeState } from '#shared/chat-session/permission-mode.ts';
import { type BuiltinTool, defineBuiltinTool } from '../../registry/builtin-tool-registry.ts';
import { everybody } from '../../registry/tool-declaration.ts';
import type { HostToolCall } from '../../registry/host-tool-call.ts';
import { findGitDirectory, getPathAccess, type SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { errorResult, textResult } from '../../registry/tool-results.ts';
import { requestAccessToolName } from '../sandbox-tools.ts';
import type { VzxAccessBroker } from './access-broker.ts';
import type { AccessRequest } from './access-request.ts';
import type { VzxDirectoryAccessStore } from './directory-access-store.ts';
import { captureExecutionGrant } from './execution-grants.ts';
import { canonicalizeRuntimePath } from './runtime-paths.ts';
import { protectRepositories } from '../repositories/protect-repositories.ts';

interface Deps {
  broker: Pick<VzxAccessBroker, 'requestAccess' | 'reuseSessionApproval'>;
  store: Pick<VzxDirectoryAccessStore, 'addLinuxExecutionGrant'>;
  getPolicy: (subChatId: string, workspace: string) => SandboxPolicy;
  getModeState: (subChatId: string) => Pick<PermissionModeState, 'mode'>;
}

const inputSchema = z.object({
  path: z.string().min(1).describe('The file or folder. Ask for as little as the command needs'),
  access: z.enum(['read', 'write']),
  create: z
    .enum(['file', 'directory'])
    .optional()
    .describe('What to create, if nothing is there yet'),
  justification: z.string().min(1).describe('One short question to the user'),
});

type Input = z.infer<typeof inputSchema>;

/** Creates the tool with which an agent asks for a path that the sandbox has refused. */
export function createRequestAccessTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: requestAccessToolName,
    title: 'requestAccess',
    icon: 'shield',
    subject: ({ path }) => path,
    audience: everybody,
    needsApproval: true,
    description:
      "Asks the user to let sandboxed commands read or write a file or folder outside the task's folders. " +
      'Call it right before the command that needs the access. Renaming or replacing a file needs its folder.',
    input: inputSchema,
    isVisible: ({ executionEnv }) => executionEnv === 'vzx',
    run: (input, call) => requestAccess(input, call, deps),
  });
}

async function requestAccess(input: Input, call: HostToolCall, deps: Deps) {
  const { subChatId, cwd, signal, approvals } = call;
  const isAgreed = (): boolean => approvals.agreedAccess === 'full' && !signal.aborted;
  // The review judges the access together with the command that it is for, so it is not asked twice.
  const isReviewedLater = !isAgreed() && deps.getModeState(subChatId).mode === 'auto_review';
  const resolve = () => canonicalizeRuntimePath(input.path.replace(/^~(?=$|\/)/, homedir), cwd);
  const path = resolve();
  if (path === null) return errorResult('The path is not valid.');
  const repository = findGitDirectory(path);
  if (input.access === 'write' && repository !== undefined && repository !== path) {
    // Git replaces its files through lock files, and takes an empty one for another Git that is running.
    return errorResult(`Git needs its whole folder. Ask for ${repository}`);
  }
  const { policy } = await protectRepositories(deps.getPolicy(subChatId, cwd));
  const request = toAccessRequest(path, input, call, policy);
  if (!request) {
    return errorResult(`There is no file or folder ${path}. To write a new one, set "create".`);
  }
  const decision = await deps.broker.requestAccess({
    subChatId,
    request,
    policy,
    signal,
    permissionModeState:
      isAgreed() || isReviewedLater ? { mode: 'full_access' } : deps.getModeState(subChatId),
    justification: input.justification,
  });
  if (decision.decision === 'deny')
    return errorResult(`[${decision.reasonCode}] ${decision.reason}`);
  if (decision.authorizationSource === 'policy') return textResult(`${path} needs no approval.`);
  // A link may have been put into the path while the user was deciding.
  if (resolve() !== path) return errorResult('The path leads somewhere else by now. Look again.');
  // Only what exists can be mounted.
  if (request.operation === 'create') createEmpty(path, request.objectType);
  if (deps.broker.reuseSessionApproval(subChatId, request)) {
    return textResult(`Commands may ${input.access} ${path} for the rest of this task.`);
  }
  const access = input.access === 'read' ? 'readonly' : 'readwrite';
  const grant = captureExecutionGrant({ path, access });
  const isUsersDecision = decision.authorizationSource === 'user';
  // A grant that came from a mode ends with it.
  const isCurrent = (): boolean =>
    isUsersDecision ||
    isAgreed() ||
    deps.getModeState(subChatId).mode === (isReviewedLater ? 'auto_review' : 'full_access');
  const isUnreviewed = isReviewedLater && !isUsersDecision;
  return deps.store.addLinuxExecutionGrant(subChatId, grant, isCurrent, isUnreviewed)
    ? textResult(`The next command, and only that one, may ${input.access} ${path}.`)
    : errorResult(
        `${path} has several hard links, so it cannot be opened alone. Ask for its folder.`,
      );
}

function toAccessRequest(
  path: string,
  { access, create }: Input,
  { callId, subChatId, turnId }: HostToolCall,
  policy: SandboxPolicy,
): AccessRequest | undefined {
  const stats = statSync(path, { throwIfNoEntry: false });
  const isSensitive = getPathAccess(policy, path) === 'sensitive';
  const request = {
    requestId: callId,
    sessionId: subChatId,
    executionId: turnId,
    path,
    sensitiveRead: isSensitive && access === 'read',
    sensitiveWrite: isSensitive && access === 'write',
  };
  if (stats?.isFile()) return { ...request, operation: access, objectType: 'file' };
  if (stats?.isDirectory()) return { ...request, operation: access, objectType: 'directory' };
  const isNew = !stats && access === 'write' && create !== undefined;
  return isNew ? { ...request, operation: 'create', objectType: create } : undefined;
}

function createEmpty(path: string, objectType: AccessRequest['objectType']): void {
  mkdirSync(objectType === 'directory' ? path : dirname(path), { recursive: true });
  if (objectType === 'file') writeFileSync(path, '', { flag: 'wx' });
}
