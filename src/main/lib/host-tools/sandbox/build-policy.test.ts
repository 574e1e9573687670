import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { getPathAccess } from '../shell/sandbox-policy.ts';
import { buildSandboxPolicy } from './build-policy.ts';

it.each([
  { strictReadControl: false, expected: ['sensitive', 'readonly', 'readonly'] },
  { strictReadControl: true, expected: ['sensitive', 'sensitive', 'sensitive'] },
])(
  'tells documents in the cloud folders of macOS from keys (strict: $strictReadControl)',
  ({ strictReadControl, expected }) => {
    const homeDirectory = temporaryDirectory();
    const names = ['Keychains', 'CloudStorage/OneDrive-Acme', 'Mobile Documents/Offers'];
    const folders = names.map((name) => path.join(homeDirectory, 'Library', name));
    for (const folder of folders) mkdirSync(folder, { recursive: true });
    const policy = buildSandboxPolicy({
      platform: 'darwin',
      homeDirectory,
      strictReadControl,
      writableRoots: [],
      readableRoots: [],
      applicationData: [],
      grants: [],
    });
    expect(folders.map((folder) => getPathAccess(policy, folder))).toEqual(expected);
  },
);
