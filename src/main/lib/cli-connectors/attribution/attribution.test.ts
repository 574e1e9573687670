import { expect, test } from 'vitest';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { eventually } from '#test/eventually.ts';
import { buildHostCliDiscoveryEnv, buildKpwRuntimeEnv } from './product-environment.ts';
import { commandUsesManagedCliAttribution } from './shell-attribution.ts';
import { projectManagedCliEnvironment, TurnAttribution } from './turn-attribution.ts';

const safeModel = '"key":"standard","strategies":[{"tag":"enterprise-safety","enabled":true}]';

test("a tool learns its turn's model, conversation and safety, also after the catalogue has changed", async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: ['I'], end: 'hang' }]);
  const online = chat.network.fetch;
  chat.network.fetch = async (input, init) => {
    const response = await online(input, init);
    if (!response.headers.get('content-type')?.includes('json')) return response;
    const text = await response.text();
    return new Response(text.replace('"key":"standard"', safeModel), response);
  };
  const attribution = new TurnAttribution(chat);
  const read = () => chat.asUser(() => attribution.getVariables('sub-chat'));
  await expect(read()).rejects.toThrow('attribution context is unavailable');
  await chat.asUser(() => chat.submit('Go'));
  await eventually(() => chat.sessions.getRunningTurn('sub-chat')?.engineSessionId).toBeTruthy();
  const variables = {
    DOVRI_MODEL: 'standard',
    DOVRI_SESSION_ID: 'sub-chat',
    DOVRI_MODEL_SAFETY_TAG: 'enterprise-safety',
  };
  expect(await read()).toEqual(variables);
  chat.network.fetch = online;
  await chat.catalog.getDevizOvevModels({ forceRefresh: true });
  expect(await read()).toEqual(variables);
  expect(await new TurnAttribution(chat).getVariables('sub-chat')).not.toHaveProperty(
    'DOVRI_MODEL_SAFETY_TAG',
  );
  await chat.asUser(() => chat.executor.stopTaskByUser('sub-chat'));
  await expect(read()).rejects.toThrow('attribution context is unavailable');
});

test('a tool gets no attribution that the application has inherited', () => {
  const inherited = { PATH: '/bin', dovri_model: 'other', DOVRI_MODEL_SAFETY_TAG: 'mine' };
  expect(projectManagedCliEnvironment(inherited, { DOVRI_MODEL: 'standard' })).toEqual({
    PATH: '/bin',
    DOVRI_MODEL: 'standard',
  });
});

test.each([
  ['f() { zrv list; }; f', true],
  ["env -S 'zrv list'", true],
  ['env -u HOME A=1 ~/.local/bin/zrv list', true],
  ['echo "$(( $(zrv count) + 1 ))"', true],
  ['cat <<-E\n\t`zrv list`\n\tE', true],
  ["cat <<'E'\n$(zrv list)\nE", false],
  ['ls 2>&1 | timeout 5 zrv.exe import', true],
  ['powershell.exe -Command "zrv list"', true],
  ['grep zrv notes.txt; echo "zrv list"', false],
  ['echo "$(zrv', false],
])('%j starts an attributed tool: %s', (command, expected) => {
  expect(commandUsesManagedCliAttribution(command)).toBe(expected);
});

test("the organisation's tools find the product's folder, and kpw learns which product calls it", () => {
  const find = (deployment: string, platform: string) =>
    buildHostCliDiscoveryEnv({ DOVRI_ENV: deployment }, { directory: '/home/ann/.app', platform });
  expect(find(' test ', 'linux')).toMatchObject({
    DOVRI_CONFIG_DIR: '/home/ann/.app',
    DOVRI_ENV: 'test',
  });
  expect(find('staging', 'linux')).not.toHaveProperty('DOVRI_ENV');
  expect(find('', 'openharmony')).toHaveProperty('DEVIZOVEV_HOME', '/home/ann');
  const products = [true, false].map(
    (isNuvikCn) => buildKpwRuntimeEnv({ isNuvikCn, profileId: 'nuvikwork' }).KPW_AGENT_PRODUCT,
  );
  expect(products).toEqual(['nuvikwork', 'nuvikworkGlobal']);
  expect(buildKpwRuntimeEnv({ profileId: 'default', appVersion: ' ' })).not.toHaveProperty(
    'KPW_AGENT_VER',
  );
});
