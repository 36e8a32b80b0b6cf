import { createContext } from 'react';

export interface Following {
  /** Whether the conversation follows its end, rather than stands where one reads. */
  isFollowing(): boolean;
  /** Keeps the list where it is. Call it before leading the user elsewhere in it. */
  releaseFollow(): void;
}

/** The conversation around. */
export const FollowContext = createContext<Following>({
  isFollowing: () => true,
  releaseFollow() {},
});
