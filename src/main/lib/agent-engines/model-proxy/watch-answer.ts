import type { ResponseTap } from './pipe-response.ts';
import type { ProxyRoute } from './proxy-route.ts';

/** Matches the field in which a stream of any format says that the answer is cut. A quoted one has escaped quotes. */
const cutAnswer =
  /"(?:finish_reason|stop_reason|reason)":\s*"(?:length|max_tokens|max_output_tokens|model_context_window_exceeded)"/;
/** Matches the first words of a stream of any format, be they reasoning or text. */
const firstWords =
  /"(?:reasoning_)?content":\s*"[^"]|"response\.(?:output_text|reasoning\w*)\.delta"|"(?:text|thinking)_delta"/;
const longestMatch = 100;

/** Returns the tap that notes what engines do not tell about an answer. */
export function watchAnswer(route: ProxyRoute, requestBody: Buffer): ResponseTap | undefined {
  const { answerNotes: notes } = route;
  if (requestBody.includes('"tools":[{')) {
    const next = { isCut: false, summaries: notes?.summaries ?? 0 };
    route.answerNotes = next;
    return watchFor(cutAnswer, () => (next.isCut = true));
  }
  return notes && watchFor(firstWords, () => (route.answerNotes!.summaries += 1));
}

/** Calls `onMatch` once, when the stream contains the pattern. */
function watchFor(pattern: RegExp, onMatch: () => void): ResponseTap {
  let tail = '';
  let isFound = false;
  return {
    write(chunk) {
      if (isFound) return;
      const text = tail + Buffer.from(chunk).toString('latin1');
      isFound = pattern.test(text);
      if (isFound) onMatch();
      tail = text.slice(-longestMatch);
    },
    end() {},
  };
}
