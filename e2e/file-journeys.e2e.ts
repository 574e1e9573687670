import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('agent-tools', async () => {
  await import('./journeys/agent-tools.ts');
});
describe('desktop-services', async () => {
  await import('./journeys/desktop-services.ts');
});
describe('documents', async () => {
  await import('./journeys/documents.ts');
});
describe('forms', async () => {
  await import('./journeys/forms.ts');
});
describe('pictures', async () => {
  await import('./journeys/pictures.ts');
});
