import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { codeAndDataEnvelope, createServiceClient } from '#main/auth/api/service-client.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import {
  getChatWorkspacePath,
  getDefaultWorkspacePath,
  getDevizovevDir,
} from '#main/lib/data/paths/path-manager.ts';
import { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { demoSessions, importDemoSessions } from './demo-sessions.ts';
import { ProbeRunner } from './probe-runner.ts';
import { TaskPackages } from './task-packages.ts';
import type { DemoTasks } from './types.ts';

const log = createCategoryLogger('TaskPackages');

export const taskPackages = new TaskPackages({
  // In the user's own folder, the files of an import that a crash has cut off would stay.
  workspaces: new ChatWorkspaces({
    getRoot: getChatWorkspacePath,
    getTaskFolder: () => null,
    getApplicationData: getDevizovevDir,
    log,
  }),
  getDefaultWorkspace: getDefaultWorkspacePath,
  getConfigDirectory: getDevizovevDir,
  removeChat: (chatId) => getChatLifecycle().deletion.permanentlyDeleteChatWithCleanup(chatId),
  getFetch: () => getNetworkRuntime().getFetch(),
  describeAccount() {
    const accounts = getAuthManagerV2();
    return `${accounts.getActiveIdentity()?.userId}:${accounts.getAuthSessionGeneration()}`;
  },
  log,
});

const probes = new ProbeRunner({
  client: createServiceClient({
    baseUrl: getOpenApiBaseUrl,
    envelope: codeAndDataEnvelope,
    errorCodes: { default: 'PROMOTION_REQUEST_FAILED', unreachable: 'PROMOTION_UNAVAILABLE' },
  }),
});

export const demoTasks: DemoTasks = {
  prefetchTaskPackage: (...request) => taskPackages.prefetchTaskPackage(...request),
  // Users find the example among the tasks of today.
  importTaskPackage: (origin, options) =>
    taskPackages.importTaskPackage(origin, { ...options, endsNow: true }),
  readReceipt: (key) => demoSessions.read(key),
  importDemoSessions,
  qualify: (request) => probes.qualify(request),
};
