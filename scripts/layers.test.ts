import { expect, test } from 'vitest';
import { findLayerViolation, isParserOutOfPlace } from './layers.ts';

const mcp = 'src/main/lib/mcp';

test.each([
  ['a higher area', `${mcp}/start.ts`, 'src/main/lib/memory/store/memory-store.ts'],
  ['a higher folder', `${mcp}/servers/client-pool.ts`, `${mcp}/gateway/host-gateway.ts`],
  ['the folder of a subfolder', `${mcp}/markets/definitions/api-key.ts`, `${mcp}/markets/start.ts`],
  ['the files above all folders', `${mcp}/gateway/host-gateway.ts`, `${mcp}/start.ts`],
  ['a folder without a place', `${mcp}/gateway/host-gateway.ts`, `${mcp}/new-folder/a.ts`],
  ['another new folder', `${mcp}/new-folder/a.ts`, `${mcp}/other-new-folder/b.ts`],
  ['the files above a new folder', `${mcp}/new-folder/a.ts`, `${mcp}/start.ts`],
  ['an area without a place', 'src/main/lib/new-area/a.ts', 'src/main/lib/other-new-area/b.ts'],
  ['a private feature', 'src/renderer/features/chat/a.ts', 'src/renderer/features/home/b.ts'],
])('refuses to import from %s', (_, importer, imported) => {
  expect(findLayerViolation(importer, imported)).toBeDefined();
});

test.each([
  ['a lower folder', `${mcp}/gateway/host-gateway.ts`, `${mcp}/servers/client-pool.ts`],
  ['a lower subfolder', `${mcp}/oauth/sign-in.ts`, `${mcp}/markets/definitions/api-key.ts`],
  ['the same folder', `${mcp}/oauth/sign-in.ts`, `${mcp}/oauth/discovery.ts`],
  ['a new folder, above all folders', `${mcp}/start.ts`, `${mcp}/new-folder/a.ts`],
  ['any folder', `${mcp}/new-folder/a.ts`, `${mcp}/gateway/host-gateway.ts`],
  ['the same new folder', `${mcp}/new-folder/a.ts`, `${mcp}/new-folder/b.ts`],
  ['the same new area', 'src/main/lib/new-area/a.ts', 'src/main/lib/new-area/b.ts'],
  ['any area', 'src/main/lib/new-area/a.ts', `${mcp}/start.ts`],
  ['a new area, in the composition', 'src/main/rpc/router.ts', 'src/main/lib/new-area/router.ts'],
  ['a table', `${mcp}/connectors/connector-store.ts`, `${mcp}/oauth/schema.ts`],
])('allows to import from %s', (_, importer, imported) => {
  expect(findLayerViolation(importer, imported)).toBeUndefined();
});

test.each([
  ['src/main/lib/files/a.ts', 'sharp', true],
  ['services/local-backend/a.ts', 'pdfjs-dist/legacy/build/pdf.mjs', true],
  ['src/readers/a.ts', 'sharp', false],
  ['src/main/lib/diagnostics/feedback/packages.ts', 'fflate', false],
  ['src/main/lib/files/a.ts', 'sharp-writer', false],
])('%s may not load the parser %s: %s', (importer, specifier, expected) => {
  expect(isParserOutOfPlace(importer, specifier)).toBe(expected);
});
