import { createHash, randomUUID } from 'node:crypto';
import { readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import {
  type AnnotationInput,
  annotationInputToMessageParts,
  sealAnnotationInput,
} from '#shared/messages/annotations/input.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestChat } from '../test/test-chat.ts';
import { buildAnnotatedRequest } from '../prompt/annotated-request.ts';
import type { AnnotationMaterial } from './materials.ts';

const createFolder = () => realpathSync(temporaryDirectory());
const replacement = { mode: 'replacement', text: 'Fix these' } as const;
const createPng = () =>
  sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } })
    .png()
    .toBuffer();

function createMaterial(
  root: string,
  name: string,
  mediaType: string,
  content: Buffer | string,
): AnnotationMaterial {
  const filePath = path.join(root, name);
  writeFileSync(filePath, content);
  return {
    id: name,
    type: mediaType.startsWith('image/') ? 'image' : 'file',
    mediaType,
    filePath,
    workspaceRoot: root,
    relativePath: name,
    fileVersion: createHash('sha256').update(content).digest('hex'),
    sizeBytes: Buffer.byteLength(content),
  };
}

function build(
  cwd: string,
  materials: AnnotationMaterial[],
  projection: AnnotationInput['projection'] = replacement,
  base64Data?: string,
) {
  const materialKeys = materials.map(({ id }) => id);
  const input = sealAnnotationInput(
    { sources: [], projection, materials, materialKeys },
    () => 'digest',
  );
  const parts = annotationInputToMessageParts(
    input,
    base64Data ? [{ type: 'data-image', data: { base64Data } }] : [],
  );
  return buildAnnotatedRequest(input, parts, { cwd, assertActive() {}, uploads: chatWorkspaces });
}

it('copies foreign materials into the workspace and tells the model where each one is', async () => {
  const cwd = createFolder();
  const png = await createPng();
  const own = createMaterial(cwd, 'logo.svg', 'image/svg+xml', '<svg/>');
  const foreign = createMaterial(createFolder(), 'notes.TXT', 'text/plain', 'Notes');
  const picture = createMaterial(cwd, 'shot.png', 'image/png', png);

  const { prompt, images } = await build(
    cwd,
    [own, foreign, picture],
    replacement,
    png.toString('base64'),
  );

  const copy = path.join(cwd, '.dovri-input-files', `${foreign.fileVersion}.txt`);
  expect(readFileSync(copy, 'utf8')).toBe('Notes');
  expect(images.map(({ type }) => type)).toEqual(['image', 'image']);
  expect(prompt.split('\n\n')).toEqual([
    'Fix these',
    `Attachment 1: SVG source, to be read as text, at ${own.filePath}`,
    `Attachment 2: file, at ${copy}`,
    'Attachment 3: image, number 2 of this message',
  ]);
});

it('binds the materials of a structured projection', async () => {
  const cwd = createFolder();
  const logo = createMaterial(cwd, 'logo.svg', 'image/svg+xml', '<svg/>');
  const value = { materials: [{ id: logo.id, label: 'Logo' }], annotations: [] };
  const { prompt } = await build(cwd, [logo], {
    mode: 'structured',
    bodyParts: [{ type: 'text', text: 'Look' }],
    value,
  });
  expect(JSON.parse(prompt.replace(/^Look/, ''))).toMatchObject({
    materials: [{ filePath: logo.filePath, label: 'Logo (SVG source, to be read as text)' }],
  });
});

it('refuses a changed file, a false image type and a linked input directory', async () => {
  const cwd = createFolder();
  const changed = createMaterial(cwd, 'a.txt', 'text/plain', 'one');
  writeFileSync(changed.filePath, 'two');
  await expect(build(cwd, [changed])).rejects.toThrow('has changed');

  const mislabelled = createMaterial(cwd, 'a.jpg', 'image/jpeg', await createPng());
  await expect(build(cwd, [mislabelled])).rejects.toThrow('Annotation image format changed');

  symlinkSync(createFolder(), path.join(cwd, '.dovri-input-files'));
  const foreign = createMaterial(createFolder(), 'b.txt', 'text/plain', 'b');
  await expect(build(cwd, [foreign])).rejects.toThrow('Input snapshot directory changed');
});

it('takes an approved input through a turn and its replay, and fails the turn if its material has changed', async () => {
  const chat = await createTestChat();
  const notes = createMaterial(createFolder(), 'notes.txt', 'text/plain', 'Notes');
  const content = {
    sources: [],
    projection: replacement,
    materials: [notes],
    materialKeys: [notes.id],
  };
  const annotationInput = sealAnnotationInput(content, () => 'digest');
  const submit = async () => {
    const params = {
      chatId: 'chat',
      subChatId: 'sub-chat',
      userMessageId: randomUUID(),
      prompt: '',
      cwd: '',
      mode: 'agent' as const,
      annotationInput,
    };
    await chat.asUser(() =>
      chat.sessions.submitPersistentInput(params, { source: 'desktop', requestDigest: 'request' }),
    );
    await chat.idle();
    return chat.messages().at(-1)?.metadata.taskStatus;
  };
  expect(await submit()).toBe('completed');
  expect(chat.lastModelRequest()).toMatch(/Fix these.*\.dovri-input-files/s);
  expect(chat.messages()[0]?.metadata.annotationInput).toEqual(annotationInput);

  const replay = {
    chatId: 'chat',
    subChatId: 'sub-chat',
    userMessageId: chat.messages()[0]!.id,
    mode: 'agent',
  } as const;
  await chat.asUser(() => chat.replays.replayTurn(replay));
  await chat.idle();
  expect(chat.lastModelRequest().match(/\.dovri-input-files/g)).toHaveLength(1);

  writeFileSync(notes.filePath, 'Other');
  expect(await submit()).toBe('failed');
});
