import { expect, test } from 'vitest';
import { findCrop } from './capture-canvas.ts';
import { readFramePlacements } from './frame-placements.ts';

test('returns at most three valid placements', () => {
  const rectangle = { left: 0, top: 0, width: 10, height: 10 };
  const place = (frameId: string, changes = {}) => ({
    frameId,
    url: 'HTTPS://a.example',
    bounds: rectangle,
    clipBounds: rectangle,
    zoom: 1,
    ...changes,
  });
  const invalid = [
    place(' '),
    place('ftp', { url: 'ftp://a.example' }),
    place('zoom', { zoom: 0 }),
    place('bounds', { bounds: null }),
    null,
  ];
  const given = [...invalid, ...['a', 'b', 'c', 'd'].map((id) => place(id))];
  expect(readFramePlacements(given).map(({ frameId }) => frameId)).toEqual(['a', 'b', 'c']);
  expect(readFramePlacements({})).toEqual([]);
});

test('crops a picture to a region and limits its width', () => {
  const view = { innerWidth: 2000, innerHeight: 1000 };
  const picture = { naturalWidth: 4000, naturalHeight: 2000 };
  const crop = (region: object) =>
    findCrop(picture, { left: 0, top: 0, width: 1600, height: 400, ...region }, view);
  expect(crop({})).toMatchObject({ width: 3200, outputWidth: 1600, outputHeight: 400 });
  expect(crop({ left: 1900 })).toMatchObject({ x: 3800, width: 200, outputWidth: 200 });
  expect(crop({ left: 2000 })).toBeUndefined();
  expect(crop({ height: 0 })).toBeUndefined();
});
