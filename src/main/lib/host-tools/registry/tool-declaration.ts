import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import { cutText } from '#shared/cut-text.ts';
import type { TextKey } from '#shared/locale/translate.ts';
import type { ToolDisplay, ToolIcon, ToolLink } from '#shared/mcp/tool-display.ts';

type Input = Record<string, unknown>;
type StepOf<Key> = Key extends `chat.step.${infer Action}.now` ? Action : never;

/** Names the three texts of a step: `chat.step.X`, `chat.step.X.now` and `chat.step.X.request`. */
export type ToolTitle = StepOf<TextKey>;

/** What a tool says about itself to the user. */
export interface ToolDescription {
  /** Says what a call does. A tool with several actions tells them apart by the input. */
  title: ToolTitle | ((input: Input) => ToolTitle);
  icon: ToolIcon | ((input: Input) => ToolIcon);
  /**
   * Returns the file, query, address or other thing that a call is about, by the name that the user knows. Anything but a
   * string shows nothing, and so does an error.
   */
  subject: (input: Input) => unknown;
  /** Returns what an approval lists in place of an input that users could not read. */
  listInput?: (input: Input) => Input;
  /** What the finished step leads to. */
  link?: ToolLink | ((input: Input) => ToolLink | undefined);
}

/** Everybody who can ask for a turn, including people who write through a chat platform. */
export const everybody: readonly TurnRequester[] = ['owner', 'guest', 'application', 'schedule'];

/** Everybody but the people who write through a chat platform: for what knows the owner or acts as the owner. */
export const notGuests: readonly TurnRequester[] = ['owner', 'application', 'schedule'];

/** The `subject` of a tool whose calls need no more words than its title. */
export const noSubject = (): undefined => undefined;

/** A subject is stored beside the input, which can be a whole document. */
const maxSubjectLength = 200;

export function displayCall(
  { title, icon, subject, link }: ToolDescription,
  input: Input,
): ToolDisplay {
  const about = readSubject(subject, input);
  const leadsTo = typeof link === 'function' ? link(input) : link;
  return {
    action: typeof title === 'function' ? title(input) : title,
    icon: typeof icon === 'function' ? icon(input) : icon,
    ...(typeof about === 'string' && about !== '' && { subject: cutText(about, maxSubjectLength) }),
    ...(leadsTo && { link: leadsTo }),
  };
}

/** The input comes from a model, and may name what does not exist or belongs to somebody else. */
function readSubject(subject: ToolDescription['subject'], input: Input): unknown {
  try {
    return subject(input);
  } catch {
    return undefined;
  }
}
