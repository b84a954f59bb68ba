import { expect, test } from 'vitest'
import { mediaSettings } from '../../../common/media/choices.ts'
import {
  DEFAULT_LIMITS,
  nearestAspect,
  sizeFor,
  withinBudget,
  withinLimits,
} from '../../../common/media/formats.ts'

test.for([
  [{ aspect: 'portrait', longEdge: 1350 }, [1088, 1344]],
  [{ aspect: 'portrait', longEdge: 1344 }, [1072, 1344]],
  [{ aspect: 'portrait', longEdge: 100 }, [416, 512]],
  [{ aspect: 'landscape', longEdge: '1920' }, [1920, 1088]],
  [{ aspect: 'vertical', longEdge: 3000 }, [1440, 2560]],
  [{ aspect: '16:9', longEdge: 1920 }, [1920, 1088]],
  [{ aspect: 'Landscape', longEdge: 1920 }, [1920, 1088]],
  [{ aspect: 'vertical 9:16', longEdge: 1920 }, [1088, 1920]],
  [{ aspect: '4:3', longEdge: 1920 }, [1920, 1088]],
  [{ aspect: 'constructor', longEdge: 900, size: 'square' }, [1080, 1080]],
  [{ aspect: 'square', longEdge: 'big', kind: 'video' }, [1080, 1920]],
] as const)('the size of %j', ([wish, size]) => {
  expect(sizeFor(wish)).toEqual(size)
})

test.each([
  [4032, 3024, 'landscape'],
  [3024, 4032, 'portrait'],
  [6000, 4000, 'landscape'],
  [4000, 6000, 'vertical'],
  [1080, 1080, 'square'],
  [1280, 1024, 'square'],
])('a picture of %i × %i keeps most of its shape', (width, height, aspect) => {
  expect(nearestAspect(width, height)).toBe(aspect)
})

test.for([
  ['photo', 'qwen', 'portrait', 2560, 5, DEFAULT_LIMITS, [1632, 2048, 5]],
  ['video', 'flux', 'vertical', 1920, 12, DEFAULT_LIMITS, [1088, 1920, 10]],
  ['video', 'flux', 'vertical', 2560, 12, DEFAULT_LIMITS, [1440, 2560, 5]],
  ['video', 'flux', 'vertical', 2560, 2, { video: { maxLongEdge: 1280 } }, [720, 1280, 3]],
  ['video', 'flux', 'square', 1024, 12, { photo: {} }, [1024, 1024, 10]],
  ['photo', 'flux', 'square', 2560, 5, {}, [2048, 2048, 5]],
] as const)('a %s by %s, %s at %i for %i s, stays within %j', (row) => {
  const [kind, engine, aspect, longEdge, seconds, limits, fitted] = row
  expect(Object.values(withinLimits({ kind, engine, aspect, longEdge, seconds }, limits))).toEqual(fitted)
})

test('a long clip is made smaller', () => {
  const sizes = [5, 6, 7, 8, 9, 10].map((seconds) => withinBudget([1088, 1920], seconds).join('×'))
  expect(sizes).toEqual(['1088×1920', '992×1744', '912×1616', '848×1504', '800×1424', '768×1344'])
})

test('saved choices are repaired field by field', () => {
  expect(mediaSettings({ kind: 'video', style: 'oil', longEdge: 9000, seconds: 'x', refine: 0 })).toEqual({
    kind: 'video',
    style: 'photoreal',
    aspect: 'vertical',
    longEdge: 2560,
    seconds: 5,
    engine: 'flux',
    refine: true,
  })
})
