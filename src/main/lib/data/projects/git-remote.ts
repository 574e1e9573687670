import { stat } from 'node:fs/promises';
import path from 'node:path';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { ProjectFolder } from '#shared/sidebar/project-records.ts';

type GitRemoteInfo = Pick<ProjectFolder, 'remoteUrl' | 'provider' | 'owner' | 'repo'>;

const providers = ['github', 'gitlab', 'bitbucket'] as const;
const sshRemote = /^git@([^:]+):([^/]+)\/(.+?)(?:\.git)?$/;
const webRemote = /^https?:\/\/([^/]+)\/([^/]+)\/(.+?)(?:\.git)?$/;

/** Returns the repository's remote. All fields are null if it cannot be determined. */
export async function getGitRemoteInfo(directory: string): Promise<GitRemoteInfo> {
  return parseGitRemote(await readGit(directory, ['remote', 'get-url', 'origin']));
}

/** Returns the current branch, or null if none is checked out. */
export async function getGitBranch(directory: string): Promise<string | null> {
  return (await readGit(directory, ['branch', '--show-current'])) || null;
}

export function parseGitRemote(address: string): GitRemoteInfo {
  // The URL may contain a password or a token.
  const remoteUrl = address.replace(/^(https?:\/\/)[^/]*@/, '$1');
  const [, host, owner = null, repo = null] =
    sshRemote.exec(remoteUrl) ?? webRemote.exec(remoteUrl) ?? [];
  const provider = providers.find((name) => host?.includes(name)) ?? null;
  return { remoteUrl: remoteUrl || null, provider, owner, repo };
}

/** Returns what Git prints about the repository of a directory, or "" if there is none or Git fails. */
export async function readGit(directory: string, args: string[]): Promise<string> {
  // On a Mac without Git, calling it opens the installer of the developer tools.
  if (!(await isInRepository(directory))) return '';
  // Older versions of Node on Windows would take a "git.exe" in the folder in which Git is to work.
  const { exitCode, stdout } = await runProgram('git', ['-C', directory, ...args], {
    timeout: 5000,
  });
  return exitCode === 0 ? stdout.trim() : '';
}

async function isInRepository(directory: string): Promise<boolean> {
  const parent = path.dirname(directory);
  // In a further worktree, ".git" is a file.
  const isTop = await stat(path.join(directory, '.git')).then(
    () => true,
    () => false,
  );
  return isTop || (parent !== directory && isInRepository(parent));
}
