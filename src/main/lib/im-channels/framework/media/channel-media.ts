import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';

const validName = /^[a-zA-Z0-9_-]+$/;

/** Returns the directory for the files of a channel's messages. Refuses a name that could lead elsewhere. */
export function channelMediaDirectory(root: string, channelName: string): string {
  if (!validName.test(channelName)) throw new CodedError('CHANNEL_NAME_INVALID');
  return path.join(root, channelName, 'media');
}

export function createChannelMediaDirectory(root: string, channelName: string): string {
  const directory = channelMediaDirectory(root, channelName);
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  return directory;
}
