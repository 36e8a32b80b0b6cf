// Loaded before a program that shall do nothing but what it is asked for: a timer that it would not
// stay alive for never rings.

const { setTimeout: start } = globalThis;

globalThis.setTimeout = Object.assign((...given) => {
  const timer = start(...given);
  timer.unref = () => {
    clearTimeout(timer);
    return timer;
  };
  return timer;
}, start);
