/*
 * Runs the shared command cases against the LR390-CLASS-4 alone.
 */
import { testCommands } from './command-cases';

await testCommands(['LR390-CLASS-4']);
