import { expect, it } from 'vitest';
import { BusinessAdmission } from './business-admission.ts';

it('drains running work and admits nothing new during a migration', async () => {
  const admission = new BusinessAdmission();
  const events: string[] = [];
  admission.onTaskExecutionResumed(() => events.push('resumed'));
  let finish = (): void => {};
  const running = admission.runTask(() => new Promise<void>((resolve) => (finish = resolve)));

  const openTasks = admission.close('tasks');
  const openBusiness = admission.close('business');
  await expect(admission.run(async () => events.push('began'))).rejects.toThrow('IN_PROGRESS');
  expect(() => admission.assertTaskExecutionAvailable()).toThrow('IN_PROGRESS');
  expect(admission.isMigrationBlocked()).toBe(false);

  const idle = admission.whenIdle().then(() => events.push('idle'));
  finish();
  await Promise.all([running, idle]);

  openTasks();
  expect([admission.isBlocked(), events]).toEqual([true, ['idle']]);
  openBusiness();
  openBusiness();
  expect(events).toEqual(['idle', 'resumed']);
  expect(await admission.run(async () => admission.listRunning(), 'sync')).toEqual(['sync']);
});
