/** The areas that declare their start-up tasks themselves, one line each. */
export { startupTasks as mcp } from '#main/lib/mcp/startup.ts';
export { startupTasks as apps } from '#main/lib/apps/startup.ts';
export { startupTasks as appConnectors } from '#main/lib/app-connectors/startup.ts';
export { startupTasks as security } from '#main/lib/security/startup.ts';
export { startupTasks as hostTools } from '#main/lib/host-tools/startup.ts';
export { startupTasks as extensions } from '#main/lib/extensions/startup.ts';
export { startupTasks as agentEngines } from '#main/lib/agent-engines/startup.ts';
export { startupTasks as chatSessions } from '#main/lib/chat-sessions/startup.ts';
export { startupTasks as taskTools } from '#main/lib/task-tools/startup.ts';
export { startupTasks as memory } from '#main/lib/memory/startup.ts';
export { startupTasks as media } from '#main/lib/media/startup.ts';
export { startupTasks as inAppBrowser } from '#main/lib/in-app-browser/startup.ts';
export { startupTasks as artifactSpace } from '#main/lib/artifact-space/startup.ts';
export { startupTasks as scheduledTasks } from '#main/lib/scheduled-tasks/startup.ts';
export { startupTasks as imChannels } from '#main/lib/im-channels/startup.ts';
export { startupTasks as desktopPresence } from '#main/lib/desktop-presence/startup.ts';
export { startupTasks as pages } from '#main/lib/pages/startup.ts';
