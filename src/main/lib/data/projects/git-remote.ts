import { runProgram } from '#main/lib/system/run-program.ts';
import type { ProjectFolder } from '#shared/sidebar/project-records.ts';

type GitRemoteInfo = Pick<ProjectFolder, 'remoteUrl' | 'provider' | 'owner' | 'repo'>;

const providers = ['github', 'gitlab', 'bitbucket'] as const;
const sshRemote = /^git@([^:]+):([^/]+)\/(.+?)(?:\.git)?$/;
const webRemote = /^https?:\/\/([^/]+)\/([^/]+)\/(.+?)(?:\.git)?$/;

/** Where the directory's repository is published. All null when that cannot be told, for whatever reason. */
export async function getGitRemoteInfo(directory: string): Promise<GitRemoteInfo> {
  return parseGitRemote(await readGit(directory, ['remote', 'get-url', 'origin']));
}

/** Null where no branch is checked out. */
export async function getGitBranch(directory: string): Promise<string | null> {
  return (await readGit(directory, ['branch', '--show-current'])) || null;
}

export function parseGitRemote(address: string): GitRemoteInfo {
  // Some keep the password or token of their account in it.
  const remoteUrl = address.replace(/^(https?:\/\/)[^/]*@/, '$1');
  const [, host, owner = null, repo = null] =
    sshRemote.exec(remoteUrl) ?? webRemote.exec(remoteUrl) ?? [];
  const provider = providers.find((name) => host?.includes(name)) ?? null;
  return { remoteUrl: remoteUrl || null, provider, owner, repo };
}

async function readGit(directory: string, args: string[]): Promise<string> {
  const { exitCode, stdout } = await runProgram('git', args, { cwd: directory, timeout: 5000 });
  return exitCode === 0 ? stdout.trim() : '';
}
