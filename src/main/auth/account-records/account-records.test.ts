import { describe, expect, it } from 'vitest';
import { prepareNativeConnectorCredentials } from './connector-credentials.ts';
import { parseEnvironmentVariablesBlock } from './environment-variables.ts';
import { readNativeUserInfo } from './native-user-info.ts';

describe('native user info', () => {
  const ann = { user_id: 'ann', is_biz: false, nickname: ' Ann ' };
  const biz = { org_id: 'o', team_id: 't', org_name: 'O' };

  it('names the user and the organisation', () => {
    const user = { ...ann, name: 'Ann' };
    expect(readNativeUserInfo(ann)).toEqual({ ...user, user });
    const member = readNativeUserInfo({ ...ann, is_biz: true, biz });
    expect(member).toMatchObject({ organization: biz, user: { organization: biz } });
  });

  it.each([
    [[], 'Native user info is invalid'],
    [{ ...ann, user_id: '' }, 'Native user info is missing its identity'],
    [{ ...ann, is_biz: 'false' }, 'Native user info is missing its identity'],
    [
      { ...ann, is_biz: true, biz: { org_id: 'o' } },
      'Native enterprise user info is missing its organization or team',
    ],
  ])('is refused when incomplete: %j', (info, message) => {
    expect(() => readNativeUserInfo(info)).toThrow(message);
  });
});

it('requests codes for single sign-on and tokens for other connectors', () => {
  const items = [{ integration_key: 'zrv_sso', more: 1 }, { integration_key: 'mail' }];
  expect(prepareNativeConnectorCredentials({ items })).toEqual({
    items: [
      { integration_key: 'zrv_sso', grant_type: 'auth_code' },
      { integration_key: 'mail', grant_type: 'access_token' },
    ],
  });
  const many = Array.from({ length: 21 }, () => items[0]);
  for (const wrong of [[], many, [{ integration_key: ' ' }]]) {
    expect(() => prepareNativeConnectorCredentials({ items: wrong })).toThrow('Connector');
  }
});

it('reads the environment of an organisation whole or not at all', () => {
  const block = {
    revision: 3,
    enabled_system_keys: ['REGION'],
    custom_variables: [{ key: 'TEAM', value: 'blue' }],
    system_variables: [
      { key: 'REGION', value: 'north' },
      { key: 'REGION', value: 'south' },
      { key: 'HOSTS', value: ['a', 1, 'b'] },
      { key: 'LIMIT', value: 5 },
      'nothing',
    ],
  };
  const read = (environment_variables: unknown) =>
    parseEnvironmentVariablesBlock({ environment_variables });
  expect(read(block)).toEqual({
    revision: 3,
    updatedAt: null,
    enabledSystemKeys: ['REGION'],
    customVariables: [{ key: 'TEAM', value: 'blue' }],
    systemVariableValues: new Map([
      ['REGION', 'north'],
      ['HOSTS', '["a","b"]'],
    ]),
  });
  expect(read({ ...block, custom_variables: [{ key: 'TEAM' }] })).toBeNull();
  expect(read(undefined)).toBeNull();
});
