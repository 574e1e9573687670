import { lstatSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { canonicalJson, parseJson } from '#shared/json.ts';

/** Tells other programs that dashboards are changed with the tool, not by writing into their folders. */
const policy = { version: 1, directWrite: false, tool: 'profile_business_dashboard' };

/** Makes sure that the dashboards of an identity carry the policy. Shared folders carry none. */
export async function ensureDashboardStoragePolicy(
  scope: LocalIdentityScope | undefined,
  guard: () => void,
): Promise<void> {
  if (!scope) return;
  await ensurePolicyFile(pathManager.getProfileResourceDir('dashboards', scope.identityKey), () => {
    assertLocalIdentityScope(scope);
    guard();
  });
}

export async function ensurePolicyFile(root: string, check: () => void): Promise<void> {
  const file = path.join(root, '.storage-policy.json');
  const refuseLinks = (): void => {
    for (const entry of [root, file]) {
      if (lstatSync(entry, { throwIfNoEntry: false })?.isSymbolicLink()) {
        throw new Error('The dashboard storage policy must not be behind a link');
      }
    }
  };
  check();
  refuseLinks();
  const stored = await readFile(file, 'utf8').catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return '';
    throw error;
  });
  check();
  if (canonicalJson(parseJson(stored)) === canonicalJson(policy)) return;
  await mkdir(root, { recursive: true, mode: 0o700 });
  refuseLinks();
  check();
  await writeFileAtomic(file, `${JSON.stringify(policy)}\n`, {
    temporaryPrefix: '.storage-policy-',
    beforePublish() {
      refuseLinks();
      check();
    },
  });
}
