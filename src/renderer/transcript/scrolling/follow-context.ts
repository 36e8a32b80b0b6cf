import { createContext } from 'react';

/** Tells whether the conversation around follows its end, rather than stands where one reads. */
export const FollowContext = createContext<() => boolean>(() => true);
