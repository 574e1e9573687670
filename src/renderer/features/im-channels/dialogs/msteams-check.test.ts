import { expect, it } from 'vitest';
import { checkTeamsForm, storedPasswordMask } from './msteams-check.ts';

const appId = '1b2c3d4e-0000-4000-8000-00000000000a';
const tenantId = '2b2c3d4e-0000-4000-8000-00000000000b';
const form = { appId, tenantId, appPassword: 'q8~Secret', gatewayUrl: '' };
const typed = { hasStored: false, isEdited: true };

it.each([
  ['what the portal shows', { appId: ` ${appId} ` }, typed, []],
  ['names for ids', { appId: 'My bot', tenantId: 'contoso.com' }, typed, ['appId', 'tenantId']],
  ['no password', { appPassword: ' ' }, typed, ['appPassword']],
  ['the app id as password', { appPassword: appId.toUpperCase() }, typed, ['appPassword']],
  ['the heading of the password', { appPassword: 'Value' }, typed, ['appPassword']],
  [
    'the stored password',
    { appPassword: storedPasswordMask },
    { hasStored: true, isEdited: false },
    [],
  ],
  [
    'a pasted mask',
    { appPassword: storedPasswordMask },
    { hasStored: true, isEdited: true },
    ['appPassword'],
  ],
])('checks %s', (_name, change, password, wrong) => {
  expect(Object.keys(checkTeamsForm({ ...form, ...change }, password))).toEqual(wrong);
});
