import { writeFileSync } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { DemoTaskPackage, TaskPackageManifest } from '../package-document.ts';
import type { TaskPackageIntegrity } from '../types.ts';

export interface PackageFile {
  name: string;
  content: string | Buffer;
  /** The file type and permissions of Unix. */
  mode?: number;
}

const times = { createdAt: Date.UTC(2026, 0, 5, 9), updatedAt: Date.UTC(2026, 0, 5, 9, 20) };
const report = '# Sales\n\nUp by 4 %.\n';
const inChat = { chatSourceKey: 'chat', subChatSourceKey: 'conversation' };

export const sampleDocument: DemoTaskPackage = {
  sourceInstanceFingerprint: 'sample',
  chats: [
    {
      sourceKey: 'chat',
      name: 'Sales report',
      workspaceSourceKey: 'files',
      ...times,
      deletedAt: null,
    },
  ],
  subChats: [
    { sourceKey: 'conversation', chatSourceKey: 'chat', name: null, mode: 'agent', ...times },
  ],
  workspaces: [
    {
      sourceKey: 'files',
      sourceRoot: '/home/sam/sales',
      files: [{ path: 'notes/report.md', size: report.length }],
      totalBytes: report.length,
      project: { name: 'Sales report', ...times },
    },
  ],
  transcripts: [{ subChatSourceKey: 'conversation' }],
  messageCount: 2,
};

export const sampleMessages = [
  {
    ...inChat,
    sourceKey: 'question',
    role: 'user',
    parts: [
      { type: 'text', text: 'Write a report in /home/sam/sales, not in /home/sam/sales-old' },
    ],
    createdAt: times.createdAt,
  },
  {
    ...inChat,
    sourceKey: 'answer',
    role: 'assistant',
    parts: [{ type: 'text', text: 'It is in /home/sam/sales/notes/report.md.' }],
    metadata: { taskStatus: 'completed', sdkMessageUuid: 'b', sessionId: 'foreign' },
    createdAt: times.updatedAt,
  },
];

const entry = (uuid: string, parentUuid: string | null, role: string, text: string) =>
  JSON.stringify({
    type: role,
    uuid,
    parentUuid,
    timestamp: new Date(times.createdAt).toISOString(),
    sessionId: 'foreign',
    message: { role, content: [{ type: 'text', text }] },
  });
const transcript = [
  entry('a', null, 'user', 'Write a report in /home/sam/sales'),
  entry('b', 'a', 'assistant', 'The secret word of the transcript is maple.'),
];

/** Returns the files of a package, by default of one task that has written a report. */
export function samplePackage({
  document = sampleDocument,
  counts = {},
  messages = sampleMessages,
}: {
  document?: DemoTaskPackage;
  counts?: Partial<TaskPackageManifest['counts']>;
  messages?: readonly unknown[];
} = {}): PackageFile[] {
  const { chats, subChats, workspaces, transcripts } = document;
  const manifest: TaskPackageManifest = {
    version: 1,
    counts: {
      chats: chats.length,
      subChats: subChats.length,
      messages: document.messageCount,
      workspaces: workspaces.length,
      files: workspaces.flatMap(({ files }) => files).length,
      totalBytes: workspaces.reduce((sum, { totalBytes }) => sum + totalBytes, 0),
      transcripts: transcripts.length,
      ...counts,
    },
  };
  return [
    { name: 'manifest.json', content: JSON.stringify(manifest) },
    { name: 'document.json', content: JSON.stringify(document) },
    {
      name: 'messages.jsonl',
      content: messages.map((one) => `${JSON.stringify(one)}\r\n`).join(''),
    },
    { name: 'workspaces/0/notes/report.md', content: report },
    { name: 'transcripts/0.jsonl', content: transcript.join('\n') },
  ];
}

/** Writes the archive, changed by `damage`, and returns what a service would say about it. */
export async function writePackage(
  file: string,
  files: readonly PackageFile[] = samplePackage(),
  damage: (archive: Buffer) => void = () => {},
): Promise<TaskPackageIntegrity> {
  const zip = new ZipFile();
  for (const { name, content, mode } of files) {
    zip.addBuffer(Buffer.from(content), name, { ...(mode && { mode }) });
  }
  zip.end();
  const archive = await buffer(zip.outputStream);
  damage(archive);
  writeFileSync(file, archive);
  return { size: archive.length, sha256: sha256Hex(archive) };
}
