import { expect, test } from 'vitest';
import type { IndustryHomeItem } from '#shared/industry-editions/home.ts';
import { prepareIndustryCaseMaterials, projectIndustryHome } from './industry-home.ts';

const asset = (name: string, url = `https://files.example/${name}`) => ({ name, url });

test('the suggestions of an edition are shown without invalid ones', () => {
  const item = { id: 7, display_type: 'prompt', title: 'Plan', prompt: 'Plan a lesson' };
  const example = {
    ...item,
    display_type: 'case',
    description: 'With a timetable',
    resources: [{ kind: 'expert_kit', id: 'k' }, { kind: 'skill' }],
    input_images: [null, { ...asset('a.png'), content_type: 'image/png' }],
  };
  const artifact = { ...example, display_type: 'artifact', image_url: 'https://x.example/1.png' };
  const tag = { id: 1, name: 'Lessons', icon: { url: 'https://x.example/i.svg' } };
  const tags = [{ ...tag, items: [item, { id: 8 }, artifact], complex_items: [example] }];
  const home = projectIndustryHome({ title: 'School', input_guide: 'Name the class', tags });
  expect(home).toMatchObject({ title: 'School', inputGuide: 'Name the class' });
  expect(home.tags[0]).toMatchObject({
    id: '1',
    iconUrl: 'https://x.example/i.svg',
    items: [
      { id: 'item:7', displayType: 'prompt' },
      { id: 'item:7', imageUrl: 'https://x.example/1.png', inputImageUrl: asset('a.png').url },
      {
        id: 'example:7',
        summary: 'With a timetable',
        resources: [{ kind: 'expertKit' }, { kind: 'skill' }],
        inputImages: [{ name: 'a.png', contentType: 'image/png' }],
      },
    ],
  });
  expect(home.tags[0]?.items[2]).not.toHaveProperty('inputImageUrl');
  expect(() => projectIndustryHome({ title: 'School' })).toThrow('tags');
});

test('an example brings its files within limits, and from safe addresses only', async () => {
  const requested: string[] = [];
  let answer = () =>
    new Response('abc', { headers: { 'content-type': 'text/csv; charset=utf-8' } });
  const prepare = (files: object[], signal?: AbortSignal) => {
    const example = { prompt: 'Go', inputImages: [], inputFiles: files, resources: [] };
    const fetch = async (url: string) => {
      requested.push(url);
      return answer();
    };
    return prepareIndustryCaseMaterials(example as unknown as IndustryHomeItem, fetch, signal);
  };
  expect(await prepare([asset('a.csv')])).toMatchObject({
    text: 'Go',
    files: [{ name: 'a.csv', mediaType: 'text/csv', data: new TextEncoder().encode('abc') }],
  });
  requested.length = 0;
  const unsafe = [
    asset('a', 'http://files.example/a'),
    asset('a', 'https://u:p@files.example/a'),
    asset('a', 'files'),
    ...['../a', 'a\\b', 'C:a', 'a\n', ' ', '..'].map((name) => ({ ...asset('a'), name })),
  ];
  for (const one of unsafe) await expect(prepare([one])).rejects.toThrow('INDUSTRY_ASSET_INVALID');
  const many = Array.from({ length: 11 }, () => asset('a'));
  await expect(prepare(many)).rejects.toThrow('INDUSTRY_ASSET_COUNT_EXCEEDED');
  await expect(prepare([asset('a')], AbortSignal.abort(new Error('left')))).rejects.toThrow('left');
  expect(requested).toEqual([]);

  const size = 30 * 1024 * 1024;
  const large = new Uint8Array(size);
  const stream = () =>
    new ReadableStream({
      start(controller) {
        controller.enqueue(large);
        controller.close();
      },
    });
  answer = () => new Response(stream());
  const both = [asset('a'), asset('b')];
  await expect(prepare(both)).rejects.toThrow('INDUSTRY_ASSET_TOO_LARGE');
  answer = () => new Response(stream(), { headers: { 'content-length': `${size}` } });
  await expect(prepare(both)).rejects.toThrow('INDUSTRY_ASSET_UNAVAILABLE');
  answer = () => new Response('', { status: 404 });
  await expect(prepare(both)).rejects.toThrow('INDUSTRY_ASSET_UNAVAILABLE');
});
