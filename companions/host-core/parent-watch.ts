// A thread beside host-core's own. When the main process has died, host-core ends with its input;
// one that hangs hears nothing of that, and would keep the store from the next host-core.
import process from 'node:process';

const LOOK_MS = 500;
/** Host-core has this long to end by itself. A successor waits a little longer for the store. */
const GRACE_MS = 3000;

// Windows goes on naming a parent that is gone, so nothing happens there.
const parent = process.ppid;
const looking = setInterval(() => {
  if (process.ppid === parent) return;
  clearInterval(looking);
  setTimeout(() => process.kill(process.pid, 'SIGKILL'), GRACE_MS);
}, LOOK_MS);
