// Throws on load, so that running this package shows at once.
throw new Error('This package must never be installed.');
