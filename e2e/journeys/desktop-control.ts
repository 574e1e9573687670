import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { expect, it, onTestFinished } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();

interface Observation {
  driver_ref: string;
  elements: { ref: string; role: string; name: string }[];
}

/** Connects with the server configuration that the settings show. */
async function connectProgram(configuration: string) {
  const { mcpServers } = JSON.parse(configuration) as {
    mcpServers: { nuvikwork: { command: string; args: string[] } };
  };
  const client = new Client({ name: 'another-agent', version: '1' });
  onTestFinished(() => client.close());
  await client.connect(new StdioClientTransport(mcpServers.nuvikwork));
  const call = async <Result>(name: string, input: Record<string, unknown> = {}) => {
    const { content, isError } = await client.callTool({ name, arguments: input });
    const [part] = content;
    const text = part?.type === 'text' ? part.text : '';
    if (isError) throw new Error(text);
    return JSON.parse(text) as Result;
  };
  return { client, call };
}

it('another program runs a task and operates the window, until the user switches it off', async () => {
  const { page, device } = person;
  await page.setViewportSize({ width: 1280, height: 900 });
  await person.openSettings('For developers');
  const control = page.getByRole('switch', { name: 'Control by other programs' });
  expect(await control.isChecked()).toBe(false);
  await control.click();
  await person.button('Allow control').click();
  const configuration = await page.locator('pre', { hasText: 'mcpServers' }).innerText();
  const { client, call } = await connectProgram(configuration);

  await device.control('answers', [{ text: 'Forty-two.' }]);
  await call('task_start', { request_id: 'first', prompt: 'What is the answer?' });
  const done = await call('task_status', { task_id: 'first', wait_seconds: 30 });
  expect(done).toMatchObject({ status: 'completed', answer: 'Forty-two.' });

  const { session_id } = await call<{ session_id: string }>('ui_open');
  const [window] = await call<{ surface_id: string }[]>('ui_windows', { session_id });
  const surface = { session_id, surface_id: window!.surface_id };
  expect(await call('ui_screenshot', surface)).toMatchObject({ mime_type: 'image/png' });
  const seen = await call<Observation>('ui_observe', surface);
  const own = seen.elements.find(
    ({ role, name }) => role === 'switch' && name.startsWith('Control'),
  );
  expect(own).toBeDefined();
  const action = { type: 'click', ref: own!.ref };
  await call('ui_act', { session_id, driver_ref: seen.driver_ref, action }).catch(() => {
    // The interface closes before it can answer.
  });
  await expect.poll(() => control.isChecked()).toBe(false);
  // The server refuses calls at once, and closes a moment later.
  const callAgain = () => client.callTool({ name: 'session_list' }).then(() => '', String);
  await expect.poll(callAgain).toMatch(/closed|not connected/i);
  await expect(connectProgram(configuration)).rejects.toThrow(/closed/i);
});
