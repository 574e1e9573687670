interface Options<Place> {
  /** How many runs are killed in all. */
  kills: number;
  /** How many places are worked on at the same time. */
  atOnce: number;
  createPlace: () => Place;
  /** Runs a program, and kills it after `lifeMs`. Returns how long it took, or undefined if it did not finish. */
  run: (place: Place, lifeMs?: number) => Promise<number | undefined>;
}

/** Kills a program at random moments, and starts it again in the same place until it has finished there. */
export async function killRuns<Place>(options: Options<Place>): Promise<void> {
  const { atOnce, createPlace, run } = options;
  let wholeMs = (await run(createPlace()))!;
  let kills = 0;
  const work = async (): Promise<void> => {
    while (kills < options.kills) {
      const place = createPlace();
      for (;;) {
        const lifeMs = kills < options.kills ? Math.random() * wholeMs : undefined;
        const finishedMs = await run(place, lifeMs);
        // The computer may have been busier before, and later kills would come too late.
        wholeMs = Math.min(wholeMs, finishedMs ?? wholeMs);
        if (finishedMs !== undefined) break;
        if (lifeMs === undefined) throw new Error('The program has ended before it was finished');
        kills += 1;
      }
    }
  };
  await Promise.all(Array.from({ length: atOnce }, work));
}
