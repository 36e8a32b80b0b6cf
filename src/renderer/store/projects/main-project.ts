/** The project that the main process works in: the one that the page shows, or on the way to it. */
export interface MainProject {
  /** Whether the main process may be in another project than the page. */
  isElsewhere(): boolean;
  /**
   * Sends the main process to a project. When the user has gone on before it answers, `goBack` sends
   * it to the one that the page still shows.
   */
  send<Answer>(
    request: () => Promise<Answer>,
    isWanted: () => boolean,
    goBack: () => Promise<unknown>,
  ): Promise<Answer>;
}

export function createMainProject(): MainProject {
  /** Counts the requests. */
  let sent = 0;
  /** The latest one after which page and main process were in the same project. */
  let met = 0;

  const send: MainProject['send'] = async (request, isWanted, goBack) => {
    sent += 1;
    const own = sent;
    try {
      const answer = await request();
      if (isWanted()) met = own;
      return answer;
    } finally {
      // After a newer request, that one decides where the main process is.
      if (sent === own && !isWanted()) await send(goBack, () => true, goBack).catch(() => {});
    }
  };
  return { isElsewhere: () => met !== sent, send };
}
