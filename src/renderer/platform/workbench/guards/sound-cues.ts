interface SoundCue<Kind> {
  kind: Kind;
  /** The time after which the cue is no longer worth hearing. */
  deadline: number;
  isCurrent?: () => boolean;
}

type Player = Pick<HTMLAudioElement, 'volume' | 'play' | 'pause' | 'addEventListener'>;

interface SoundCueDeps<Kind extends string> {
  sounds: Record<Kind, { url: string; volume: number }>;
  createPlayer?: (url: string) => Player;
}

/** Plays short sounds one after another, and drops those that have become late or pointless. */
export class SoundCueQueue<Kind extends string> {
  readonly #deps: SoundCueDeps<Kind>;
  readonly #queue: SoundCue<Kind>[] = [];
  #isPlaying = false;

  constructor(deps: SoundCueDeps<Kind>) {
    this.#deps = deps;
  }

  enqueue(cue: SoundCue<Kind>): void {
    this.#queue.push(cue);
    void this.#playNextSoundCue();
  }

  async #playNextSoundCue(): Promise<void> {
    if (this.#isPlaying) return;
    this.#isPlaying = true;
    for (let cue = this.#queue.shift(); cue; cue = this.#queue.shift()) {
      // A sound that cannot be played is not worth a message.
      await this.#play(cue).catch(() => {});
    }
    this.#isPlaying = false;
  }

  async #play({ kind, deadline, isCurrent }: SoundCue<Kind>): Promise<void> {
    if (deadline <= Date.now() || isCurrent?.() === false) return;
    const { sounds, createPlayer = (url) => new Audio(url) } = this.#deps;
    const player = createPlayer(sounds[kind].url);
    const ended = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      await new Promise((resolve, reject) => {
        timer = setTimeout(resolve, deadline - Date.now());
        player.addEventListener('ended', resolve, { signal: ended.signal });
        player.addEventListener('error', resolve, { signal: ended.signal });
        player.volume = sounds[kind].volume;
        player.play().catch(reject);
      });
    } finally {
      clearTimeout(timer);
      ended.abort();
      player.pause();
    }
  }
}
