// `npm start -- FILE`: npm runs its scripts in the project's folder, while the files on the command line count from
// the folder where the command was typed.
if (process.env.INIT_CWD) process.chdir(process.env.INIT_CWD);
require('./kovi-reader.cjs');
