import * as z from 'zod/mini';
import { createSdkError, SdkException } from '#shared/voice/sdk-error.ts';

const countSchema = z.int().check(z.minimum(0));
const rateSchema = z.int().check(z.minimum(1));

const encodedReportSchema = z.object({
  kind: z.literal('encoded'),
  sourceRateHz: rateSchema,
  sourceFrames: countSchema,
  validSamples: countSchema,
});

const sampleReportSchema = z.object({
  sourceRateHz: rateSchema,
  sourceFrames: countSchema,
  normalizedSamples: countSchema,
  preprocessedSamples: countSchema,
  encodedInputSamples: countSchema,
});

function refuse(): never {
  const message = 'The stop report does not match the recorded audio';
  throw new SdkException(createSdkError('SDK_RECORDER_ERROR', 'recorder', message));
}

/** Returns how many samples the source's frames make at another rate. The product may exceed a safe integer. */
function convertFrames(frames: number, sampleRate: number, sourceRateHz: number): number {
  const samples = Number((BigInt(frames) * BigInt(sampleRate)) / BigInt(sourceRateHz));
  return Number.isSafeInteger(samples) ? samples : refuse();
}

/**
 * Returns the number of valid samples that a recorder reports at its end. Throws unless every stage of the recording has
 * passed on exactly the samples that the microphone gave.
 */
export function checkAsrSampleReport(
  value: unknown,
  acceptedSamples: number,
  sampleRate: number,
): number {
  const { data: report } = z.safeParse(sampleReportSchema, value);
  const isCounted = Number.isSafeInteger(acceptedSamples) && acceptedSamples >= 0;
  if (!report || !isCounted || ![8000, 16_000].includes(sampleRate)) return refuse();
  const { sourceRateHz, sourceFrames, ...counts } = report;
  const expected = convertFrames(sourceFrames, sampleRate, sourceRateHz);
  const isEqual = [...Object.values(counts), acceptedSamples].every((count) => count === expected);
  return isEqual ? expected : refuse();
}

/** Does the same for a recorder that encodes by itself, and so cannot report the stages. */
export function checkEncodedReport(
  value: unknown,
  acceptedSamples: number,
  sampleRate: number,
): number {
  const { data: report } = z.safeParse(encodedReportSchema, value);
  if (!report) return refuse();
  const { sourceFrames, sourceRateHz, validSamples } = report;
  const isComplete =
    validSamples === acceptedSamples &&
    validSamples === convertFrames(sourceFrames, sampleRate, sourceRateHz);
  return isComplete ? validSamples : refuse();
}
