import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('channel-tasks', async () => {
  await import('./journeys/channel-tasks.ts');
});
describe('feishu', async () => {
  await import('./journeys/feishu.ts');
});
describe('google-account', async () => {
  await import('./journeys/google-account.ts');
});
describe('microsoft-account', async () => {
  await import('./journeys/microsoft-account.ts');
});
describe('tamblo', async () => {
  await import('./journeys/tamblo.ts');
});
describe('teams', async () => {
  await import('./journeys/teams.ts');
});
describe('weixin-wecom', async () => {
  await import('./journeys/weixin-wecom.ts');
});
describe('whatsapp', async () => {
  await import('./journeys/whatsapp.ts');
});
// It sets a proxy for the whole device.
describe('wecom-tool', async () => {
  await import('./journeys/wecom-tool.ts');
});
