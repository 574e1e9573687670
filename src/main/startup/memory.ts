import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { chatWindowBroadcast } from '#main/lib/chat-sessions/fan-out/window-broadcast.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { stopAwarenessIdentityRuntimes } from '#main/lib/memory/model-runs.ts';
import { onAwarenessSettingsChanged } from '#main/lib/memory/awareness-settings.ts';
import {
  awarenessActivityCommitted,
  memoryChanged,
  skillSuggested,
} from '#main/lib/memory/memory-events.ts';
import { closeMemoryDbs } from '#main/lib/memory/search/memory-db.ts';
import { createMemoryTools } from '#main/lib/memory/tools/memory-tools.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  type AwarenessActivityCommitted,
  type MemoryChanged,
  memoryWindowEventMembers,
} from '#shared/memory/memory-events.ts';

/** Offers the memory tools and tells the windows what is remembered, until disposed. */
export function startMemory(): Dispose {
  const registry = BuiltinToolRegistry.getInstance();
  const disposals = [
    ...createMemoryTools().map((tool) => registry.registerTool(tool)),
    onAwarenessSettingsChanged(() => registry.announceVisibilityChange()),
    memoryChanged.on(broadcastMemoryChanged),
    awarenessActivityCommitted.on(broadcastAwarenessActivityCommitted),
    skillSuggested.on((event) =>
      chatWindowBroadcast.broadcastChatSessionUiEvent(memoryWindowEventMembers.onSkillSuggested, {
        ...event,
      }),
    ),
    // Background work on the memory is not a task of the user, so the switch does not announce it.
    identitySwitchTasks.register({ count: () => 0, stop: stopAwarenessIdentityRuntimes }),
    closeMemoryDbs,
  ];
  return () => disposeAll(disposals);
}

function broadcastMemoryChanged(event: MemoryChanged): void {
  const { onMemoryChanged: channel } = memoryWindowEventMembers;
  chatWindowBroadcast.broadcastChatSessionUiEvent(channel, { ...event });
}

function broadcastAwarenessActivityCommitted(event: AwarenessActivityCommitted): void {
  const { onAwarenessActivityCommitted: channel } = memoryWindowEventMembers;
  chatWindowBroadcast.broadcastChatSessionUiEvent(channel, { ...event });
}
