import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';

/** While it is on, an OpenCode session's binding records the hooks that the session was opened with. */
export const openCodeTurnHookResumeGate = defineGate({
  key: 'harness.opencode.turn-hook-resume',
  defaultValue: false,
  rule: exactlyTrue,
});
