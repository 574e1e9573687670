import { Gate } from '#main/lib/config/gates/gate.ts';
import { absentOrTrue } from '#main/lib/config/gates/value-rules.ts';

/** Lets the service switch off the notifications of tasks. */
export const taskNotificationsGate = new Gate({
  key: 'task-notifications.enabled',
  defaultValue: true,
  rule: absentOrTrue,
});

/** Binds the switch to the signed-in account. */
export const registerTaskNotificationsFeature = taskNotificationsGate.register;
