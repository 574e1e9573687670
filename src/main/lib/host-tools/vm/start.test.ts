import { expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import type { ShellExecutionEnvironment } from '../shell/execution-environment.ts';
import { getVmLauncher, saveVmBackend } from '../shell/vm-backend.ts';
import { startVirtualMachine } from './start.ts';
import { createLayout } from './test/test-machine.ts';

test.each(['darwin', 'win32'] as const)(
  'on %s the machine starts once it is chosen, and reports a missing program',
  async (platform) => {
    openTestDatabase();
    const changes = new Emitter<{ environment: ShellExecutionEnvironment; source: 'user' }>();
    let environment: ShellExecutionEnvironment = 'local';
    const events: unknown[] = [];
    const stop = startVirtualMachine(
      { mcp: { start: async () => '/mcp.sock', stop() {} }, addresses: {} },
      {
        layout: createLayout(platform),
        choice: { getShellExecutionEnvironment: () => environment, onChanged: changes.on },
        broadcast: (_channel, payload) => events.push(payload),
        fetch,
      },
    );
    expect(getVmLauncher()).toBeDefined();
    expect(await saveVmBackend(true)).toEqual({ success: false, error: 'unsupported' });
    expect(events).toEqual([]);

    environment = 'vm';
    changes.emit({ environment, source: 'user' });
    await eventually(() => events).toMatchObject([
      { status: 'starting' },
      { status: 'stopped', errorKey: 'vm_start_failed' },
    ]);
    await stop();
    expect(getVmLauncher()).toBeUndefined();
  },
);
