import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('knowledge-bases', async () => {
  await import('./journeys/knowledge-bases.ts');
});
describe('memory', async () => {
  await import('./journeys/memory.ts');
});
describe('artifact-space', async () => {
  await import('./journeys/artifact-space.ts');
});
describe('slides-templates', async () => {
  await import('./journeys/slides-templates.ts');
});
// It ends the application.
describe('engine-turns', async () => {
  await import('./journeys/engine-turns.ts');
});
