import { expect, test } from 'vitest';
import { execute, type RouterHost } from './library.ts';

const host: RouterHost = {
  isAvailable: ({ outputType }) => outputType !== 'video',
  submit: async ({ apiPath }, body, delivery) => ({ apiPath, body, delivery }),
  status: async () => ({}),
  cancel: async () => ({}),
};
const music = ['run', 'minimax/music-model-a'];
const image = ['run', 'nuvikwork/image-model-a/generation', '--prompt', 'A cat'];
const edit = ['run', 'torvane/image-3/edit', '--prompt', 'A cat', '--images', '["a.png"]'];

test('flags become a typed, nested request, and an extra field cannot replace a checked one', async () => {
  const flags = [
    '--lyrics_prompt',
    '42',
    '--lyrics-optimizer',
    '--sample-rate=8000',
    '--output-name',
    'Song',
  ];
  expect(
    await execute([...music, ...flags, '--extra', 'lyrics_prompt=1', '--extra', 'tempo=90'], host),
  ).toEqual({
    apiPath: '/vendors/minimax/v1/music-model-a/generation',
    body: {
      lyrics_prompt: '42',
      lyrics_optimizer: true,
      audio_setting: { sample_rate: 8000 },
      tempo: 90,
    },
    delivery: { output_name: 'Song' },
  });
});

test.each<[string[], string]>([
  [
    ['run', 'nuvikwork/image-model-a'],
    'Please specify one of: nuvikwork/image-model-a/generation, ',
  ],
  [['params', 'nobody/nothing'], "Model endpoint 'nobody/nothing' not found"],
  [['run', 'torvane/fevo-3.0', '--prompt', 'A cat'], 'is not available'],
  [[...music, '--lyrics', 'La'], 'Unknown flag(s) for minimax/music-model-a/generation: --lyrics.'],
  [[...music, '--lyrics-optimizer'], 'Missing --prompt: it is required'],
  [[...music, '--prompt', '🎵'.repeat(2001)], '2001 characters exceeds the maximum of 2000'],
  [image.slice(0, 2), 'Missing required parameter(s): --prompt.'],
  [[...image, '--prompt', '   '], 'Empty value for required parameter(s): --prompt.'],
  [[...image, '--n', '2.5'], '2.5 is not a valid integer'],
  [[...image, '--size', '3840x1264'], 'aspect ratio 1:3..3:1'],
  [[...edit, '--prompt-extend', '{"mode":"agent"}'], "cannot be 'agent' for the edit action"],
])('a bad command line is explained (%#)', async (argv, message) => {
  await expect(execute(argv, host)).rejects.toThrow(message);
});
