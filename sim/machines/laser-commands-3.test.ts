/*
 * Runs the shared command cases for an old-firmware machine and the LR330.
 */
import { testCommands } from './command-cases';

await testCommands(['Sablo Max, old firmware', 'LR330']);
