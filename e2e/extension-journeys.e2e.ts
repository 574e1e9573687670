import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('browser-relay', async () => {
  await import('./journeys/browser-relay.ts');
});
describe('command-line-tools', async () => {
  await import('./journeys/command-line-tools.ts');
});
describe('connectors', async () => {
  await import('./journeys/connectors.ts');
});
describe('created-pages', async () => {
  await import('./journeys/created-pages.ts');
});
describe('mcp-apps', async () => {
  await import('./journeys/mcp-apps.ts');
});
describe('plugins', async () => {
  await import('./journeys/plugins.ts');
});
describe('skills', async () => {
  await import('./journeys/skills.ts');
});
