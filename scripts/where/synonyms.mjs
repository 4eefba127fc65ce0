/*
 * Lets a question find an entry that says the same thing in another word. Each line of the list is
 * one group, and a single pass at load turns all lines into a map from a stem to the stems it
 * shares a line with. The ranking and the check for unknown words both ask synonymsOf, so a word
 * added here changes the order of answers and also which words of a question are reported as
 * unknown. Groups are split at single spaces, so a name of several words must stand here in its
 * joined form, such as runout, which is what stemsOf makes of "runs out".
 */
import { stemOf } from './words.mjs';

/** Readers and code have several words for the same thing. One can stand in several lines. */
const GROUPS = `
picture photo photograph image bitmap snapshot shot illustration
popup dialog dialogue modal sheet overlay
toast note hint snackbar notice bubble tip
machine device
colour color hue tint shade
combine merge union join weld melt unite glue fuse together stitch
group bundle ungroup
login logout session sign account
error failure fault problem trouble wrong fail crash defect malfunction exception
setting config configuration option preference parameter
start begin begun launch startup boot kick
stop abort halt cancel quit
pause interrupt break rest
undo undone revert history
unplug plug outage blackout power
stuck jam hang freeze
feed fed supply conveyor
touch hit collide collision bump scrape crash
digest checksum md5 hash
compress zip pack package archive
home origin zero reference
textile garment clothes shirt fabric cotton polyester dtg
cup mug bottle tumbler cylinder rotary roller round
conveyor belt
copy duplicate clone array
performance benchmark speed
log console record protocol
licence license
order sort sequence arrange
pay price cost buy shop purchase
delete remove unbind trash bin erase discard clear drop
text label sentence wording caption message
password credential
wifi wlan router hotspot network
timeout limit patience maximum max most highest longest
minimum min least lowest smallest
simulated simulator fake mock
lid door cover flap hood gap enclosure
engrave burn burnt mark
exhaust extractor ventilation fan fume smoke purifier air cleaner filter
sound beep buzzer noise loud quiet vibration
damaged corrupt garbage rubbish nonsense unreadable broken defective garbled invalid
loading spinner wait
disabled grey gray
hot heat warm temperature overheated preheat cold cool degree celsius
finished done completed end over succeed success
lost lose disappear gone drop vanish missing absent
send transmit transfer upload deliver bring
receive download fetch load
large big huge size oversize
small tiny little mini
speed fast slow quick velocity feed
power strong strength intensity watt
mirror flip
outline contour edge border stroke
zoom enlarge magnify scale
cloud server
select pick choice mark highlight
repeat again retry attempt pass
file document
blank empty
distance apart gap spacing
curve bend bent arc bezier
neighbour beside next adjacent
previous old earlier former legacy history migration
material wood plywood acrylic glass leather stone slate metal paper cardboard workpiece
forget forgot forgotten
reach reachable connect link
translate language locale i18n
shape display object element figure
unit millimetre mm inch
update upgrade firmware software
cable usb wire plug
alarm warning alert exception
fire flame
flammable inflammable combustible
guide tutorial wizard onboarding introduction help
draw paint render design
light lamp brightness led illumination
blocked clogged nozzle
install installation
notify notification push news report
transparent transparency alpha opacity translucent
clock date time
letter character glyph sign
find found discover search detect recognise locate
bind bound
sleep asleep slept standby doze nap
attachment accessory addon peripheral extra
another other different else second
switch toggle turn
thick height high tall depth
straight straighten crooked distortion fisheye correct warp perspective
long duration
often frequency interval
measure detect probe sensor
permission permit allow deny refuse refusal reject
preview thumbnail
percent percentage progress share
forced compulsory mandatory obligatory
application app
phone tablet mobile
save store storage remember persist
folder directory
design project
job task print process
press tap click push
resolution dpi density fine
feedback complaint complain support report
attach media upload
video film movie clip
film foil roll
stretch extend
barcode qr code
square rectangle box
circle ellipse ring round radial
star polygon
triangle tessellation
tooltip popover floating
list row column entry
virtual visible rendered
icon symbol logo
button key control
keyboard shortcut key
focus autofocus
mouse pointer cursor
finger touch gesture
drag move shift translate
drop release
front top above raise forward
back bottom below lower backward
layer level zorder
hide hidden invisible visible visibility
lock unlock
align snap magnet line
guide line ruler
grid raster
background backdrop bed
angle rotate turn tilt slant askew
gradient fade blend
fill area
cut knife scissors blade slit
tab bridge holding breakpoint
hole hollow compound evenodd
font typeface lettering
vector svg path
camera lens video
photo camera
stitch panorama tile mosaic
calibrate adjust tune align
level tilt
axis axes
head nozzle carriage
position place location
speed rate
ink cartridge tank bottle colour
white underbase
varnish gloss
moisturizing moist wet humidity
waste sewage tank
clean wash wipe purge flush
maintenance care upkeep service
dry dryer oven roaster heater cure harden
plate baseplate pallet tray table bed board
raise lift rise elevate
runout empty exhausted insufficient low refill
expire stale outdated runout
exist installed present fitted
mismatch wrong other
key lock safety
emergency danger hazard safety
smoke fire
room door
auto automatic itself automatically
manual hand
default preset standard initial unless
custom individual
template sample placeholder
form field input
number numeral digit count amount
wheel picker scroll
calendar day month year
slider range
popup close dismiss
page screen view window
sidebar panel bar toolbar
resize size fit
responsive mobile
dark theme night mode
style css appearance
corner radius
transformer resize
memory ram
database indexeddb storage
cache temporary
queue line waiting
parallel simultaneous once
race concurrent double twice
first initial
last final latest
answer reply response
question request query
command order instruction
report event message
heartbeat ping alive
silent quiet unresponsive
encrypt cipher seal secret
token credential key auth
account customer profile
captcha robot
web internet online
offline unreachable disconnected
address ip host
port socket
broker mqtt
lan local
region country china
environment production staging
developer debug
version release
compare difference
compatible support
model type kind
name title rename alias
serial number sn
factory reset restore
backup restore
resume continue proceed
estimate forecast expected remaining
elapsed duration minutes
history past finished
share exchange
import open read
export write output
convert transform
crop trim cut
mask clip
invert negative
grey grayscale halftone dither
sharpen blur filter
erase wand background
trace vectorise potrace
pixel resolution
depth relief emboss 3d
texture raised
mesh triangle
animation motion
sound haptic vibration
clipboard paste copy
search filter
link url address
terms agreement privacy policy consent
legal licence
review rating
parse read interpret
validate check verify judge
overlap intersect cover
near close nearby
beyond outside edge exceed
centre middle center
begin origin
width wide broad
hairline thin narrow
thick bold
single alone
several multiple batch
separate split divide
whole entire complete full
part piece component
program gcode
kit algorithm kernel native
frame border outline trace walk
overscan run beyond
material preset
red infrared
blue diode
laser beam
cross crosshair mark
point dot
tolerance deviation accuracy precise exact
offset shift misaligned
heat press iron
glasses goggles
child minor
gone closed destroyed
leave exit quit abandon
kill close terminate
late delayed overdue
early soon
timer countdown
schedule later
idle free unused resting nothing
busy occupied
ready prepared
state status mode
edit modify
replace substitute swap exchange
add append insert new create
restrict forbid block
`;

/**
 * From a stem to the set of stems that share at least one line with it. Links go both ways but do
 * not carry on from one line to the next: crash stands with fault and also with bump, so it leads
 * to both, while fault does not lead to bump. That lets a word with two meanings stand in two
 * lines without merging them. The map is filled once, below, and then only read; synonymsOf hands
 * out a new array, so a caller can't change a set by changing its result.
 */
const others = new Map();
// The trim takes off the line breaks next to the backticks, which would otherwise each give a
// group of one empty word. A blank line inside the list would still do so. The order of the lines
// has no effect on which stems belong together.
for (const group of GROUPS.trim().split('\n')) {
  // Keys must be made by the same stemOf that stemsOf uses for questions and entries, or lookups
  // would miss: picture is kept as "pictur", which is also what "pictures" in a question becomes.
  // Words that this doesn't unite need a place of their own, as install gives "instal" but
  // installation "installat". As map also passes the index, stemOf must go on taking a single
  // argument.
  const stems = group.split(' ').map(stemOf);
  // Adds this line to what earlier lines gave the stem, as a plain set would keep only the last
  // line. Different words can meet in one key: lowest, lower and low all become "low", so that key
  // gathers the lines of minimum, of bottom and of runout. The stem is itself among the stems
  // added, and rank relies on that: it takes the maximum over the synonyms of each asked word, and
  // with none left the maximum would be -Infinity and spoil the whole sum.
  for (const stem of stems) others.set(stem, new Set([...(others.get(stem) ?? []), ...stems]));
}

/** The stems that mean nearly the same as this one, itself included. */
export const synonymsOf = (stem) => [...(others.get(stem) ?? [stem])];
