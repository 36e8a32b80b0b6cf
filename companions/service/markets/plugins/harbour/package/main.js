// The themes stand in the manifest: there is nothing to run.
