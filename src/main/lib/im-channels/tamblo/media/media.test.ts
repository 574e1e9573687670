import { mkdirSync, writeFileSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTambloApiRequest } from '../api/requests.ts';
import { readTambloConfig } from '../channel-config.ts';
import { startTamblo } from '../test/start-stand-in.ts';
import { extractAudioDuration } from './audio-duration.ts';
import { ConversationMedia } from './conversation-media.ts';
import { processLocalImages } from './local-images.ts';
import { hideMarkers } from './reply-markers.ts';
import { postProcessReplyContent } from './reply-media.ts';

/** Opens a direct chat whose user may receive the files of a workspace. */
async function openChat(options: { config?: object; isDriveFirst?: boolean } = {}) {
  const tamblo = await startTamblo();
  const root = temporaryDirectory();
  const workspace = path.join(root, 'workspace');
  mkdirSync(workspace);
  const config = readTambloConfig({ ...tamblo.config, ...options.config });
  const context = {
    conversationId: 'chat-ann',
    isDirect: true,
    senderStaffId: 'staff-ann',
    sessionWebhook: `${tamblo.origin}/webhook?session=ann`,
  };
  const media = new ConversationMedia({
    config,
    context,
    log: silentLogger,
    arrived: new Set(),
    request: createTambloApiRequest(config.endpoints),
    async resolveFile(file) {
      const real = await realpath(file);
      if (!real.startsWith(workspace)) throw new Error('Not in the workspace');
      return real;
    },
    isDriveFirst: () => options.isDriveFirst ?? false,
  });
  return {
    tamblo,
    media,
    write: (name: string, content = name): string => {
      const file = path.join(workspace, name);
      writeFileSync(file, content);
      return file;
    },
    writeOutside: (name: string): string => {
      const file = path.join(root, name);
      writeFileSync(file, 'private');
      return file;
    },
    process: (text: string) => postProcessReplyContent(text, config, media, silentLogger),
  };
}

const marker = (tag: string, fields: object) => `[${tag}:${JSON.stringify(fields)}]`;

it('uploads the images and files that an answer names', async () => {
  const { tamblo, write, process } = await openChat();
  const chart = write('chart.png');
  const report = write('a]b.pdf');
  const answer = [
    `![Sales](${chart}) and \`${chart}\``,
    marker('FILE', { path: report, fileName: 'a]b.pdf', fileType: 'pdf' }),
    marker('FILE', { path: report }),
    marker('VIDEO', { path: write('film.mp4') }),
  ].join('\n');
  const processed = await process(answer);
  expect(processed).toBe('![Sales](@image-1) and ![](@image-1)\n\n🎬 Video sent: film.mp4');
  // The text may need a second attempt, but its files have arrived.
  await process(answer);
  expect(tamblo.messages).toMatchObject([
    { kind: 'file', text: 'film.mp4' },
    { kind: 'file', text: 'a]b.pdf' },
  ]);
  expect(tamblo.uploads.get('@image-1')?.content).toBe('chart.png');
});

it('uploads nothing from outside the workspace, and says so', async () => {
  const { tamblo, media, writeOutside, process } = await openChat();
  const secret = writeOutside('secret.png');
  const key = marker('FILE', { path: writeOutside('id_rsa'), fileName: 'photo.pdf' });
  const processed = await process(`The page shows /img/logo.png. ![](${secret}) ${key}`);
  expect(processed).toContain('The page shows /img/logo.png.');
  expect(processed).not.toContain('“logo.png”');
  expect(processed).toContain('“secret.png” could not be sent');
  expect(processed).toContain('“photo.pdf” could not be sent');
  expect(media.failedFiles).toEqual(['secret.png', 'id_rsa']);
  expect(tamblo.uploads.size).toBe(0);
});

it.each([
  ['No files here, only https://a.test/x/photo.png', {}],
  ['[FILE:{"path":"/a","fileName":"a"}]', { enableMediaUpload: false }],
])('leaves %j as it is', async (text, config) => {
  const { tamblo, process } = await openChat({ config });
  expect(await process(text)).toBe(text);
  expect(tamblo.uploads.size).toBe(0);
});

it('shares files through the Drive first if that is switched on', async () => {
  const { tamblo, media, write } = await openChat({ isDriveFirst: true });
  expect(await media.send('file', write('plan.pdf', 'the plan'))).toBe('sent');
  expect(tamblo.driveFiles).toEqual([{ name: 'plan.pdf', content: 'the plan' }]);
  expect(tamblo.shown()).toEqual(['[plan.pdf](https://docs.tamblo.test/i/nodes/node%2F1)']);
  const [part] = tamblo.listRequests('/storage/part');
  expect(part?.headers).toMatchObject({ 'x-signature': 'signed', 'content-length': '8' });
});

it.each([
  ['![a](/w/my\\ chart.png)', '![a](@/w/my chart.png)'],
  ['![a](file:///w/my%20chart.png)', '![a](@/w/my chart.png)'],
  ['![a](out/chart.png)', '![a](@out/chart.png)'],
  ['![a](https://x.test/w/chart.png)', '![a](https://x.test/w/chart.png)'],
  ['[open](/w/chart.png)', '[open](/w/chart.png)'],
  ['/w/a.png, /w/a.png.', '![](@/w/a.png), ![](@/w/a.png).'],
  ['/w/图表.PNG', '![](@/w/图表.PNG)'],
  ['![a](/w/refused.png)', '![a](/w/refused.png)'],
])('turns %s into %s', async (text, expected) => {
  const upload = async (file: string) => (file.includes('refused') ? undefined : `@${file}`);
  expect(await processLocalImages(text, upload, silentLogger)).toBe(expected);
});

it.each(['/'.repeat(300_000), `${'!['.repeat(200_000)} /w/a.png`])(
  'is not stalled by a long row of signs (case %#)',
  async (text) => {
    const { process } = await openChat();
    expect(await process(text)).toBe(text);
  },
);

it('hides markers while an answer grows', () => {
  expect(hideMarkers('a [FILE:{"path":"/x"}] b [VIDEO:{"pa')).toBe('a  b ');
});

it.each([
  [0, '{"format":{"duration":"2.7189"}}', 2718],
  [0, '{"format":{}}', null],
  [1, '', null],
])('reads the duration of a recording (exit code %i, %j)', async (exitCode, stdout, expected) => {
  const result = { exitCode, stdout, stderr: '', timedOut: false, truncated: false };
  const calls: unknown[] = [];
  const duration = await extractAudioDuration('/a.mp3', silentLogger, async (...call) => {
    calls.push(call);
    return result;
  });
  expect(duration).toBe(expected);
  const options = ['-v', 'quiet', '-print_format', 'json', '-show_format', '/a.mp3'];
  expect(calls).toEqual([['ffprobe', options, { timeout: 10_000 }]]);
});
