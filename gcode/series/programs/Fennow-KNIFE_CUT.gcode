# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":365,"h":300}}
# gc={"offset":{"x":13.5,"y":-0.5}}
# gc={"start":{"x":0,"y":0.0000}}
# gc={"keys":["x","y"],"rm":1}
# timeConfig={"vectorAccel":300,"bitmapAccel":700,"thresholdAngle":91}
G90
G0 F3000
# fennow HEAD
M140 S0
G0 X0 Y0
M4 S0
M19 S1
M18 S0
G0 F9600
# fennow VECTOR KNIFE HEAD
G4 P0.1
G0 S0
M3 S0
M4 S0
(cut.svg: power 500, speed 600)
# fennow VECTOR KNIFE TAIL
# motion_end
# fennow VECTOR KNIFE HEAD
G4 P0.1
G0 S0
M3 S0
M4 S0
(score.svg: power 200, speed 3000)
# fennow VECTOR KNIFE TAIL
# motion_end
# END
# fennow TAIL
G90
G0 S0
G0 U0
M3 S0
G0 F10000
G1 F10000
G4 P0.1
M6 P1
